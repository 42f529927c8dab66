import { onScopeDispose, readonly, ref, watch, type Ref } from "vue";

/** How long a layer stays in the page after it was closed, for its fade. */
export const LEAVING_MS = 150;

/** True as soon as something becomes visible, and a little longer than it is, so that it can leave with a movement. */
export function usePresence(isVisible: () => boolean): Readonly<Ref<boolean>> {
  const isPresent = ref(isVisible());
  let timer: ReturnType<typeof setTimeout> | undefined;

  watch(isVisible, (visible) => {
    clearTimeout(timer);
    if (visible) isPresent.value = true;
    else timer = setTimeout(() => (isPresent.value = false), LEAVING_MS);
  });
  onScopeDispose(() => clearTimeout(timer));
  return readonly(isPresent);
}
