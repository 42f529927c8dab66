/*
 * Offers the devices of one kind and the id of the current one, both taken from the `deviceList`
 * of the call store.
 */
import { computed, type Ref, ref, watch } from "vue";

import type { CallDeviceType } from "../constants.ts";
import { DEVICE_FIELDS } from "../service/device-lists.ts";
import type { CallDevice } from "../store/call-state.ts";
import { useCallStore } from "./use-call-store.ts";

interface DeviceList {
  readonly deviceList: Readonly<Ref<readonly CallDevice[]>>;
  /** Can be set ahead of the store, which has the last word. */
  readonly currentDeviceId: Ref<string>;
}

export function useDeviceList(kind: CallDeviceType): DeviceList {
  const { deviceList: devices } = useCallStore("deviceList");
  const [list, current] = DEVICE_FIELDS[kind];

  const currentDeviceId = ref("");
  // Each new `deviceList` overwrites an id that was set by hand; without a current device the id
  // becomes empty.
  watch(devices, () => (currentDeviceId.value = devices.value[current]?.deviceId ?? ""), {
    immediate: true,
  });
  return { deviceList: computed(() => devices.value[list] ?? []), currentDeviceId };
}
