import { CallDeviceType, LOG_PREFIX } from "../constants.ts";
import type { CallDevice, CallDevices } from "../store/call-state.ts";
import { CallStore } from "../store/call-store.ts";
import type { CallEngine } from "./call-engine.ts";

/** Where the store keeps the devices of each kind, and the one in use. */
export const DEVICE_FIELDS = {
  [CallDeviceType.CAMERA]: ["cameraList", "currentCamera"],
  [CallDeviceType.MICROPHONE]: ["microphoneList", "currentMicrophone"],
  [CallDeviceType.SPEAKER]: ["speakerList", "currentSpeaker"],
} as const satisfies Record<CallDeviceType, readonly (keyof CallDevices)[]>;

/** Lists the devices of a kind that this call can use. */
export async function updateDeviceList(engine: CallEngine, kind: CallDeviceType): Promise<void> {
  const store = CallStore.getInstance();
  const [list, current] = DEVICE_FIELDS[kind];
  try {
    const devices = await engine.getDeviceList(kind);
    const known = store.getData("call", "deviceList");
    store.update("call", "deviceList", {
      ...known,
      [list]: devices,
      [current]: keepCurrent(devices, known[current]),
    });
  } catch (error) {
    console.warn(`${LOG_PREFIX}The devices of the kind "${kind}" can't be listed.`, error);
  }
}

/** The one in use, or the first when that is gone. */
function keepCurrent(devices: readonly CallDevice[], current?: CallDevice): CallDevice {
  return devices.find(({ deviceId }) => deviceId === current?.deviceId) ?? devices[0] ?? {};
}
