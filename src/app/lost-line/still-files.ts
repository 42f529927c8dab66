import { QEPChatEngine, QEPStore } from "#chat-engine";
import { fetchFile } from "#common";
import { delay } from "es-toolkit";

import { loadAgain } from "./lost-files.ts";

const { NET_STATE_DISCONNECTED } = QEPChatEngine.getInstance().TYPES;
const LOOK_INTERVAL_MS = 2_000;
const MAX_STILLNESS_MS = 10_000;
/** Nothing tells a picture that stands still from one that comes slowly. */
const LONGEST_PICTURE_MS = 60_000;
/** Whatever stands still more often is left to the browser. */
const MAX_TRIES = 6;
const PAUSE_MS = 500;
/** Browsers end a loading only when nobody has wanted it for a moment. */
const UNTIL_ENDED_MS = 100;

/** What is known of a loading: since when nothing has come, and how long that may last. */
interface Loading {
  readonly src: string;
  since: number;
  patience: number;
}

const loadings = new WeakMap<HTMLImageElement | HTMLMediaElement, Loading>();

/**
 * When a device changes its network, or the router gets a new address, connections fall silent without an end. What
 * loads over them would stand still for good, and six such loads keep away all others. So they end here, and begin anew.
 */
export function restartStillFiles(): void {
  window.addEventListener("progress", noteProgress, true);
  QEPStore.getInstance().watch("user", { netStateChange: handleNetworkState });
  setInterval(() => {
    for (const image of findUnfinished()) {
      if (isStill(image, LONGEST_PICTURE_MS)) void beginAgain(image);
    }
    for (const player of document.querySelectorAll<HTMLMediaElement>("audio, video")) {
      if (isWaiting(player) && isStill(player, MAX_STILLNESS_MS)) loadAgain(player);
    }
  }, LOOK_INTERVAL_MS);
}

/** Messages notice soon when their connection is silent, and those of pictures are so, too. */
function handleNetworkState(state: string): void {
  if (state === NET_STATE_DISCONNECTED) findUnfinished().forEach(beginAgain);
}

function findUnfinished(): HTMLImageElement[] {
  return [...document.images].filter(({ complete, src }) => !complete && src);
}

function noteProgress({ target }: Event): void {
  if (target instanceof HTMLMediaElement) loadings.delete(target);
}

/** Whether somebody would go on seeing nothing. What was loaded ahead is played first. */
function isWaiting({ src, networkState, readyState }: HTMLMediaElement): boolean {
  return (
    src !== "" &&
    networkState === HTMLMediaElement.NETWORK_LOADING &&
    readyState < HTMLMediaElement.HAVE_FUTURE_DATA
  );
}

function isStill(element: HTMLImageElement | HTMLMediaElement, patience: number): boolean {
  const now = performance.now();
  const loading = loadings.get(element);
  if (loading?.src !== element.src) {
    loadings.set(element, { src: element.src, since: now, patience });
    return false;
  }
  if (now < loading.since + loading.patience) return false;

  loading.since = now;
  loading.patience *= 2;
  return true;
}

/**
 * Of a picture the browser doesn't tell whether any of it comes, and on a slow line it must not begin anew again and
 * again. So the page fetches what is in sight itself. The browser loads the others when they come near.
 */
async function beginAgain(image: HTMLImageElement): Promise<void> {
  const { src } = image;
  const isAwaited = () => image.isConnected && !image.src;
  image.removeAttribute("src");
  await delay(UNTIL_ENDED_MS);
  for (let tries = 0; tries < MAX_TRIES && isAwaited() && isInSight(image); tries += 1) {
    try {
      const picture = await fetchFile(src);
      if (isAwaited()) show(image, picture ? URL.createObjectURL(picture) : src);
      return;
    } catch (error) {
      console.debug("A picture stands still, and is asked for again.", error);
      await delay(PAUSE_MS);
    }
  }
  if (isAwaited()) image.src = src;
}

function show(image: HTMLImageElement, address: string): void {
  const release = () => URL.revokeObjectURL(address);
  image.addEventListener("load", release, { once: true });
  image.addEventListener("error", release, { once: true });
  image.src = address;
}

function isInSight(element: Element): boolean {
  const [place] = element.getClientRects();
  return place !== undefined && place.bottom >= 0 && place.top <= innerHeight;
}
