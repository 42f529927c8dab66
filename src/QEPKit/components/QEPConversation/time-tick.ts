import {
  computed,
  inject,
  onScopeDispose,
  provide,
  ref,
  type ComputedRef,
  type InjectionKey,
  type Ref,
} from "vue";

/** Ages are told in minutes; a row may be late by this much. */
const TICK_INTERVAL_MS = 10_000;

const timeTick: InjectionKey<Readonly<Ref<number>>> = Symbol("time tick");

/** Lets the times below the calling component grow older while nothing else happens. */
export function provideTimeTick(): void {
  const tick = ref(0);
  const timer = setInterval(() => (tick.value += 1), TICK_INTERVAL_MS);
  onScopeDispose(() => clearInterval(timer));
  provide(timeTick, tick);
}

/** A text that tells a time. It is worked out at every tick; who shows it is drawn again only when it differs. */
export function useTimeText(tellTime: () => string): ComputedRef<string> {
  const tick = inject(timeTick);
  return computed(() => {
    void tick?.value;
    return tellTime();
  });
}
