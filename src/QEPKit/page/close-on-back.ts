import { onBeforeUnmount, onMounted } from "vue";

/**
 * The back key or gesture of a phone closes the calling component, which covers the page, and not the app.
 * For this the component takes a place in the browser's history for as long as it is there.
 */
export function closeOnBack(close: () => void): void {
  let hasPlace = true;
  const handleBack = (): void => {
    hasPlace = false;
    close();
  };

  onMounted(() => {
    // The router keeps notes in the state, and expects them at every place.
    history.pushState(history.state, "");
    addEventListener("popstate", handleBack);
  });
  onBeforeUnmount(() => {
    removeEventListener("popstate", handleBack);
    if (hasPlace) history.back();
  });
}
