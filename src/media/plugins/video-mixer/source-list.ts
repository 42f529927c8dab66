import type { MixLayout } from "../../track/graph/mix-node.ts";
import type { MixItem } from "./mixer-options.ts";

/** What can be done with the sources of one kind. */
export interface SourceKind<Item extends MixItem> {
  add(item: Item): Promise<void>;
  /** Fails where another source has that place. */
  place(id: string, layout: MixLayout): void;
  /** Brings everything but the layout up to date. */
  change(item: Item, previous: Item): Promise<void>;
  remove(id: string): void;
}

export interface MixFailure {
  readonly id: string;
  readonly error: unknown;
}

/** The sources of one kind that are in the mix. */
export class SourceList<Item extends MixItem> {
  private readonly items = new Map<string, Item>();

  constructor(private readonly kind: SourceKind<Item>) {}

  list(): Item[] {
    return [...this.items.values()];
  }

  /** Adds, changes and removes until the mix has what is wanted. A source that fails stays as it was. */
  async bringTo(wanted: readonly Item[]): Promise<MixFailure[]> {
    const wantedIds = new Set(wanted.map(({ id }) => id));
    for (const id of this.items.keys()) if (!wantedIds.has(id)) this.remove(id);

    const failures: MixFailure[] = [];
    for (const item of wanted) {
      try {
        await this.apply(item);
        this.items.set(item.id, item);
      } catch (error) {
        failures.push({ id: item.id, error });
      }
    }
    return failures;
  }

  remove(id: string): void {
    this.kind.remove(id);
    this.items.delete(id);
  }

  private async apply(item: Item): Promise<void> {
    const { kind } = this;
    const { id, layout } = item;
    const previous = this.items.get(id);
    if (!previous) {
      // The mix writes later changes into the layout that it gets.
      await kind.add({ ...item, layout: { ...layout } });
      return;
    }

    try {
      kind.place(id, layout);
      await kind.change(item, previous);
    } catch (error) {
      kind.place(id, previous.layout);
      throw error;
    }
  }
}
