import { untilLineIsBack } from "#common";
import { delay } from "es-toolkit";

type FileElement = HTMLImageElement | HTMLMediaElement;

/** Doubles with each try: a line that is just back may go again. */
const FIRST_PAUSE_MS = 500;
/** Whatever fails more often isn't there. */
const MAX_TRIES = 6;

/** Of the file that the element shows. */
const tries = new WeakMap<FileElement, { readonly src: string; readonly count: number }>();

/**
 * Pictures, voices and videos that could not be loaded are asked for again when the line is there. Their elements have
 * to stay in the page meanwhile, and hear of it as of any other loading.
 */
export function fetchLostFiles(): void {
  // Such an event rises no higher than its element, but passes here on its way down.
  window.addEventListener("error", ({ target }) => isFile(target) && void fetchAgain(target), true);
}

async function fetchAgain(element: FileElement): Promise<void> {
  const { src } = element;
  const last = tries.get(element);
  const tryCount = last?.src === src ? last.count : 0;
  if (!src || tryCount === MAX_TRIES) return;

  tries.set(element, { src, count: tryCount + 1 });
  await delay(FIRST_PAUSE_MS * 2 ** tryCount);
  await untilLineIsBack();
  // It may show another file by now.
  if (element.src !== src || !element.isConnected) return;

  if (!(element instanceof HTMLMediaElement)) element.src = src;
  // Another press may have begun it anew.
  else if (element.error) loadAgain(element);
}

/** What somebody has begun goes on where it stopped. Nothing starts to sound in a pocket: the press may be long ago. */
export function loadAgain(player: HTMLMediaElement): void {
  const { currentTime, paused } = player;
  player.load();
  player.currentTime = currentTime;
  const isExpected = currentTime > 0 || !document.hidden;
  if (!paused && isExpected) player.play().catch(() => {});
}

function isFile(target: unknown): target is FileElement {
  return target instanceof HTMLImageElement || target instanceof HTMLMediaElement;
}
