import { onScopeDispose, watch } from "vue";

/** What the back key closes; the last one first. */
const openPlaces: (() => void)[] = [];
/** The history goes back over places whose components are closed already. */
let isGivingBack = false;

/**
 * The back key or gesture of a phone closes the calling component, which covers the page, and not the app.
 * For this the component takes a place in the browser's history for as long as it is open.
 */
export function closeOnBack(close: () => void, isOpen: () => boolean = () => true): void {
  onBack(close, isOpen, () => openPlaces.push(close));
}

/** What the back key does in place of leaving the app, when it has closed everything else. */
export function stayOnBack(stay: () => void, isNeeded: () => boolean): void {
  onBack(stay, isNeeded, () => openPlaces.unshift(stay));
}

function onBack(close: () => void, isOpen: () => boolean, take: () => void): void {
  // The same listener counts once.
  addEventListener("popstate", handleMove);
  const follow = (isNowOpen: boolean): void => {
    if (!isNowOpen) return leave(close);
    take();
    queueMicrotask(settleHistory);
  };
  watch(isOpen, follow, { immediate: true });
  onScopeDispose(() => leave(close));
}

function leave(close: () => void): void {
  const place = openPlaces.indexOf(close);
  if (place < 0) return;

  openPlaces.splice(place, 1);
  queueMicrotask(settleHistory);
}

function handleMove(): void {
  if (!isGivingBack) closeLeftPlaces();
  isGivingBack = false;
  settleHistory();
}

function closeLeftPlaces(): void {
  // What is being written there is kept, as with a press on the way back.
  (document.activeElement as HTMLElement | null)?.blur();
  while (openPlaces.length > countTakenPlaces()) openPlaces.pop()!();
}

/** One step for all that open or close together: browsers leave out the second of two steps back. */
function settleHistory(): void {
  if (isGivingBack) return;

  const surplus = countTakenPlaces() - openPlaces.length;
  if (surplus > 0) {
    isGivingBack = true;
    history.go(-surplus);
  }
  while (countTakenPlaces() < openPlaces.length) {
    // The router keeps notes in the state, and expects them at every place.
    history.pushState({ ...history.state, takenPlaces: countTakenPlaces() + 1 }, "");
  }
}

function countTakenPlaces(): number {
  return (history.state as { takenPlaces?: number } | null)?.takenPlaces ?? 0;
}
