import { defineAsyncComponent, type Component } from "vue";

/** Without a network the part is tried again until it comes. */
const RETRY_DELAY_MS = 2_000;

const partsOnTheirWay = new Set<Promise<unknown>>();

/**
 * A part of a screen whose code is loaded when it is first shown, so that the first chat opens sooner.
 * What takes its place meanwhile is seen only when the network is slow.
 */
export function loadWhenShown<Part extends Component>(
  load: () => Promise<{ readonly default: Part }>,
  loadingComponent?: Component,
): Part {
  return defineAsyncComponent({
    loader: async () => {
      const part = loadUntilThere(load);
      partsOnTheirWay.add(part);
      const { default: component } = await part;
      partsOnTheirWay.delete(part);
      return component;
    },
    loadingComponent,
  });
}

/** Whoever measures a screen waits for this: a part that is still to come has no size yet. */
export async function partsLoaded(): Promise<void> {
  await Promise.all(partsOnTheirWay);
}

async function loadUntilThere<Module>(load: () => Promise<Module>): Promise<Module> {
  try {
    return await load();
  } catch (error) {
    console.warn("loadWhenShown: a part of the screen could not be loaded.", error);
    await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS));
    return loadUntilThere(load);
  }
}
