import { onBeforeUnmount, onMounted } from "vue";

/** What the back key closes; the last one first. */
const openPlaces: (() => void)[] = [];
/** Places in the browser's history whose components are gone. */
let leftPlaces = 0;
let isGivingBack = false;

/**
 * The back key or gesture of a phone closes the calling component, which covers the page, and not the app.
 * For this the component takes a place in the browser's history for as long as it is there.
 */
export function closeOnBack(close: () => void): void {
  onMounted(() => {
    // The router keeps notes in the state, and expects them at every place.
    history.pushState(history.state, "");
    // The same listener counts once.
    addEventListener("popstate", handleBack);
    openPlaces.push(close);
  });
  onBeforeUnmount(() => {
    const place = openPlaces.indexOf(close);
    if (place < 0) return;

    openPlaces.splice(place, 1);
    leftPlaces += 1;
    if (leftPlaces === 1) queueMicrotask(giveBackPlaces);
  });
}

function handleBack(): void {
  if (isGivingBack) isGivingBack = false;
  else openPlaces.pop()?.();
}

/** Those of components that go together are given back in one step: browsers leave out the second of two. */
function giveBackPlaces(): void {
  isGivingBack = true;
  history.go(-leftPlaces);
  leftPlaces = 0;
}
