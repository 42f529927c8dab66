import type { CSSProperties, InjectionKey } from "vue";

export type GridIndex = number | string;

/** Where a child of a grid stands, in units of a grid that is 12 units wide and high. */
export interface GridPlace {
  /** Of the child. */
  readonly i: GridIndex;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
  readonly customStyle?: CSSProperties;
  /** A child that isn't shown keeps its place. */
  readonly customProps?: { readonly show?: boolean };
}

/** What a grid tells its children. */
export interface GridContext {
  readonly layout: readonly GridPlace[];
  readonly unit: "%" | "vw";
  /** Whether a press on a child gives it the focus, or takes it away. */
  readonly enableFocus: boolean;
  /** The child that stands out. */
  readonly focus: GridIndex | null;
  toggleFocus(index: GridIndex): void;
}

export const GridContextKey: InjectionKey<GridContext> = Symbol("grid");
