import { computed, type Ref } from "vue";

import type { GridPlace } from "../controls/grid-layout.ts";
import { useFloatWindow } from "./view-contexts.ts";

/** The grid is this many units wide. */
const UNITS = 12;
/** Up to this number of people stand two in a row, more stand three in a row, where that cuts off no heads. */
const FEW_PEOPLE = 4;
/** Width by height. */
const WIDEST_TILE = 3;
/** Of the width, beside those who share the rest of it. */
const LARGE_TILE = 8;

interface TileSituation {
  readonly count: number;
  readonly rowLength: number;
  /** The tile that is shown large. */
  readonly focus: number | null;
  /** The tiles share a room that is wider than high. Upright phones scroll. */
  readonly isWide: boolean;
}

/** Where the tiles of a group call stand. Tile 0 is the user's own, the others follow in the order of the people. */
export function useGroupGridLayout(
  focus: Readonly<Ref<number | null>>,
  count: Readonly<Ref<number>>,
  rowLength: Readonly<Ref<number>>,
  isWide: Readonly<Ref<boolean>>,
): Readonly<Ref<readonly GridPlace[]>> {
  const isFloatWindow = useFloatWindow();
  return computed(() =>
    isFloatWindow.value
      ? Array.from({ length: count.value }, (_, i) => ({ i, x: 0, y: 0, w: UNITS, h: UNITS }))
      : placeTiles({
          count: count.value,
          rowLength: rowLength.value,
          focus: focus.value,
          isWide: isWide.value,
        }),
  );
}

/** How many stand in a row. The room for all is that many times as wide as high, where they share one. */
export function findRowLength(count: number, roomShape = 0): number {
  const usualLength = count <= FEW_PEOPLE ? 2 : 3;
  let rows = Math.ceil(count / usualLength);
  while (rows > 1 && (roomShape / Math.ceil(count / rows)) * rows > WIDEST_TILE) rows--;
  return Math.max(usualLength, Math.ceil(count / rows));
}

export function placeTiles(situation: TileSituation): readonly GridPlace[] {
  const { count, focus, isWide } = situation;
  const tiles = placeInRows(situation);
  if (focus === null || focus >= count) return tiles;
  if (isWide) return enlargeBeside(tiles, focus);
  return count <= FEW_PEOPLE ? enlargeAbove(tiles, focus) : enlargeInPlace(tiles, focus);
}

function placeInRows({ count, rowLength, isWide }: TileSituation): GridPlace[] {
  const size = UNITS / rowLength;
  const lastRow = Math.floor((count - 1) / rowLength);
  // A row that lacks one tile stands in the middle. On upright phones that is so for three people only.
  const isLastCentered =
    count > 2 && (isWide || count === 3) && count % rowLength === rowLength - 1;
  return Array.from({ length: count }, (_, i) => {
    const row = Math.floor(i / rowLength);
    const indent = row === lastRow && isLastCentered ? size / 2 : 0;
    return { i, x: (i % rowLength) * size + indent, y: row * size, w: size, h: size };
  });
}

/** The large tile fills the height, the others share what is left of the width. */
function enlargeBeside(tiles: readonly GridPlace[], focus: number): GridPlace[] {
  const others = tiles.length - 1;
  const columns = Math.max(1, Math.round(Math.sqrt(others / 2)));
  const width = (UNITS - LARGE_TILE) / columns;
  const height = UNITS / Math.ceil(others / columns);
  return tiles.map(({ i }, index) => {
    if (index === focus) return { i, x: 0, y: 0, w: others > 0 ? LARGE_TILE : UNITS, h: UNITS };

    const place = index < focus ? index : index - 1;
    const [column, row] = [place % columns, Math.floor(place / columns)];
    return { i, x: LARGE_TILE + column * width, y: row * height, w: width, h: height };
  });
}

/** The large tile fills the width, the others stand in a row below. The first takes the place of the large one. */
function enlargeAbove(tiles: readonly GridPlace[], focus: number): GridPlace[] {
  return tiles.map(({ i }, index) => {
    if (index === focus) return { i, x: 0, y: 0, w: UNITS, h: UNITS };

    const place = index === 0 ? focus : index;
    return { i, x: (place - 1) * 4, y: UNITS, w: 4, h: 4 };
  });
}

/** The large tile stays in its row, with its two neighbours one above the other beside it. */
function enlargeInPlace(tiles: readonly GridPlace[], focus: number): GridPlace[] {
  const focusRow = Math.floor(focus / 3);
  const isFirst = focus % 3 === 0;
  return tiles.map((tile, index) => {
    const row = Math.floor(index / 3);
    if (row < focusRow) return tile;
    if (row > focusRow) return { ...tile, y: tile.y + 4 };
    if (index === focus) return { ...tile, x: isFirst ? 0 : 4, w: 8, h: 8 };

    const neighbour = index < focus ? index % 3 : (index % 3) - 1;
    return { ...tile, x: isFirst ? 8 : 0, y: tile.y + neighbour * 4 };
  });
}
