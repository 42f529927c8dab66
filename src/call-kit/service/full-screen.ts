import { LOG_PREFIX } from "../constants.ts";

/** Lets an element fill the screen, or ends that. */
export async function toggleFullScreen(elementID: string): Promise<void> {
  const element = document.getElementById(elementID);
  try {
    if (document.fullscreenElement || !element) await document.exitFullscreen();
    else await element.requestFullscreen();
  } catch (error) {
    console.warn(`${LOG_PREFIX}Error attempting to enable fullscreen mode: `, error);
  }
}
