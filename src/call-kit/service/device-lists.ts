import { CallMediaType, LOG_PREFIX } from "../constants.ts";
import type { CallDevice, CallDevices } from "../store/call-state.ts";
import { CallStore } from "../store/call-store.ts";
import type { CallEngine } from "./call-engine.ts";

type ListName = "speakerList" | "cameraList" | "microphoneList";
type CurrentName = "currentSpeaker" | "currentCamera" | "currentMicrophone";

/** Lists the devices that this call can use. Each list is there as soon as it is known. */
export function updateDeviceList(engine: CallEngine): void {
  const store = CallStore.getInstance();

  void update("speaker", "speakerList", "currentSpeaker");
  if (store.getData("call", "callMediaType") === CallMediaType.VIDEO) {
    void update("camera", "cameraList", "currentCamera");
  }
  void update("microphones", "microphoneList", "currentMicrophone");

  async function update(kind: string, list: ListName, current: CurrentName): Promise<void> {
    try {
      const devices = await engine.getDeviceList(kind);
      const known = store.getData("call", "deviceList");
      const changes: Partial<CallDevices> = {
        [list]: devices,
        [current]: keepCurrent(devices, known[current]),
      };
      store.update("call", "deviceList", { ...known, ...changes });
    } catch (error) {
      console.warn(`${LOG_PREFIX}The devices of the kind "${kind}" can't be listed.`, error);
    }
  }
}

/** The one in use, or the first when that is gone. */
function keepCurrent(devices: readonly CallDevice[], current?: CallDevice): CallDevice {
  return devices.find(({ deviceId }) => deviceId === current?.deviceId) ?? devices[0] ?? {};
}
