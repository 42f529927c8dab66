import type { InjectionKey, Ref } from "vue";

/** What the pair of windows tells each of the two. */
export interface ToggleWindowContext {
  /** The value of the item that is large. */
  readonly bigWindow: Readonly<Ref<string>>;
  readonly showSmallWindow: Readonly<Ref<boolean>>;
  toggleWindow(value: string): void;
}

export const ToggleWindowContextKey: InjectionKey<ToggleWindowContext> = Symbol("toggle window");
