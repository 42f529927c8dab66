import { defineAsyncComponent, type Component } from "vue";

/** Without a network the part is tried again until it comes. */
const RETRY_DELAY_MS = 2_000;

/**
 * A part of a screen whose code is loaded when it is first shown, so that the first chat opens sooner.
 * What takes its place meanwhile is seen only when the network is slow.
 */
export function loadWhenShown<Part extends Component>(
  load: () => Promise<{ readonly default: Part }>,
  loadingComponent?: Component,
): Part {
  return defineAsyncComponent({
    loader: async () => (await load()).default,
    loadingComponent,
    onError: (_error, retry) => setTimeout(retry, RETRY_DELAY_MS),
  });
}
