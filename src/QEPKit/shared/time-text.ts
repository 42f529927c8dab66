import { computed, onScopeDispose, ref, type ComputedRef } from "vue";

/** Ages are told in minutes; a text may be late by this much. */
const TICK_INTERVAL_MS = 10_000;

const tick = ref(0);
let timer: ReturnType<typeof setInterval> | undefined;
let textCount = 0;

/**
 * A text that tells a time, and grows older while nothing else happens. It is worked out at every tick; who shows it is
 * drawn again only when it differs.
 */
export function useTimeText(tellTime: () => string): ComputedRef<string> {
  textCount += 1;
  timer ??= setInterval(() => (tick.value += 1), TICK_INTERVAL_MS);
  onScopeDispose(() => {
    textCount -= 1;
    if (textCount > 0) return;

    clearInterval(timer);
    timer = undefined;
  });
  return computed(() => {
    void tick.value;
    return tellTime();
  });
}
