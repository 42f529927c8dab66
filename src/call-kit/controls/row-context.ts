import type { InjectionKey, Ref } from "vue";

/** What a row tells its columns. */
export interface RowContext {
  readonly gutter: Readonly<Ref<number>>;
}

export const RowContextKey: InjectionKey<RowContext> = Symbol("row");
