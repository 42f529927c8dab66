import { isPC } from "#common";
import { onScopeDispose, readonly, type Ref, ref } from "vue";

/** Whether the call is on a phone that lies on its side, where height is scarce. */
export function useOnSide(): Readonly<Ref<boolean>> {
  const sideways = matchMedia("(orientation: landscape)");
  const isOnSide = ref(!isPC && sideways.matches);
  const followTurns = (): void => void (isOnSide.value = !isPC && sideways.matches);
  sideways.addEventListener("change", followTurns);
  onScopeDispose(() => sideways.removeEventListener("change", followTurns));
  return readonly(isOnSide);
}
