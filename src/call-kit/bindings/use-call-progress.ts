import { type Ref, shallowRef, watch } from "vue";

import type { TextKey } from "../languages/text-lookup.ts";
import type { NetworkQuality } from "../store/call-state.ts";
import { useCallStore } from "./use-call-store.ts";

interface ShownTip {
  /** Empty for nothing. */
  readonly tip: TextKey | "";
  /** In milliseconds; 0 until the next tip. A tip that names no time takes that of the last one that did. */
  readonly duration: number;
}

/** What the call view says below the picture. */
export function useCallTips(): Readonly<Ref<ShownTip>> {
  const { callTips } = useCallStore("callTips");
  const shown = shallowRef<ShownTip>({ tip: "", duration: 0 });
  watch(
    callTips,
    (tip) => {
      shown.value =
        typeof tip === "string"
          ? { ...shown.value, tip }
          : { tip: tip.text, duration: tip.duration };
    },
    { immediate: true },
  );
  return shown;
}

/** Since the connection, such as "00:01:05". */
export function useCallDuration(): Readonly<Ref<string>> {
  return useCallStore("callDuration").callDuration;
}

/** How good the connections of those in the call are. */
export function useNetworkStatus(): Readonly<Ref<readonly NetworkQuality[]>> {
  return useCallStore("NetWorkStatus").NetWorkStatus;
}
