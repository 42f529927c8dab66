import { isPC } from "#common";
import { computed, type Ref } from "vue";

import type { GridPlace } from "../controls/grid-layout.ts";
import { useFloatWindow } from "./view-contexts.ts";

/** The grid is this many units wide. */
const UNITS = 12;
/** Up to this number of people stand two in a row, more stand three in a row. */
export const FEW_PEOPLE = 4;

interface TileSituation {
  readonly count: number;
  /** The tile that is shown large. */
  readonly focus: number | null;
  readonly isDesktop: boolean;
}

/** Where the tiles of a group call stand. Tile 0 is the user's own, the others follow in the order of the people. */
export function useGroupGridLayout(
  focus: Readonly<Ref<number | null>>,
  count: Readonly<Ref<number>>,
): Readonly<Ref<readonly GridPlace[]>> {
  const isFloatWindow = useFloatWindow();
  return computed(() =>
    isFloatWindow.value
      ? Array.from({ length: count.value }, (_, i) => ({ i, x: 0, y: 0, w: UNITS, h: UNITS }))
      : placeTiles({ count: count.value, focus: focus.value, isDesktop: isPC }),
  );
}

export function placeTiles({ count, focus, isDesktop }: TileSituation): readonly GridPlace[] {
  const tiles = placeInRows(count, isDesktop);
  if (focus === null || focus >= count) return tiles;
  return count <= FEW_PEOPLE ? enlargeAbove(tiles, focus) : enlargeInPlace(tiles, focus);
}

function placeInRows(count: number, isDesktop: boolean): GridPlace[] {
  const size = count <= FEW_PEOPLE ? 6 : 4;
  const rowLength = UNITS / size;
  const lastRow = Math.floor((count - 1) / rowLength);
  return Array.from({ length: count }, (_, i) => {
    const row = Math.floor(i / rowLength);
    const indent = row === lastRow ? indentOfLastRow(count, isDesktop) : 0;
    return { i, x: (i % rowLength) * size + indent, y: row * size, w: size, h: size };
  });
}

/** A row that lacks one tile stands in the middle. On phones that is so for three people only. */
function indentOfLastRow(count: number, isDesktop: boolean): number {
  if (count === 3) return 3;
  return isDesktop && count > FEW_PEOPLE && count % 3 === 2 ? 2 : 0;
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
