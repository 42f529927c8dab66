import { computed, type Ref, ref, watch } from "vue";

import { CallDeviceType } from "../constants.ts";
import type { CallDevice, CallDevices } from "../store/call-state.ts";
import { useCallStore } from "./use-call-store.ts";

interface DeviceList {
  readonly deviceList: Readonly<Ref<readonly CallDevice[]>>;
  /** Can be set ahead of the store, which has the last word. */
  readonly currentDeviceId: Ref<string>;
}

const FIELDS = {
  [CallDeviceType.CAMERA]: ["cameraList", "currentCamera"],
  [CallDeviceType.MICROPHONE]: ["microphoneList", "currentMicrophone"],
  [CallDeviceType.SPEAKER]: ["speakerList", "currentSpeaker"],
} as const satisfies Record<CallDeviceType, readonly (keyof CallDevices)[]>;

export function useDeviceList(kind: CallDeviceType): DeviceList {
  const { deviceList: devices } = useCallStore("deviceList");
  const [list, current] = FIELDS[kind];

  const currentDeviceId = ref("");
  watch(devices, () => (currentDeviceId.value = devices.value[current]?.deviceId ?? ""), {
    immediate: true,
  });
  return { deviceList: computed(() => devices.value[list] ?? []), currentDeviceId };
}
