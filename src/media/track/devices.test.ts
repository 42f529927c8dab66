/*
 * Feeds a `DeviceWatcher` three successive listings through a stubbed `navigator` and gathers what
 * it announces.
 */
import { expect, test, vi } from "vitest";

import { DeviceWatcher } from "./devices.ts";

function microphone(deviceId: string, label = ""): Partial<MediaDeviceInfo> {
  return { kind: "audioinput", deviceId, groupId: deviceId, label };
}

test("tells of devices that come and go, but not of those that only become visible", async () => {
  let plugged = [microphone("")];
  const mediaDevices = {
    getUserMedia: () => {},
    enumerateDevices: () => Promise.resolve(plugged),
    ondevicechange: null,
    // Never calls back, so the lists change only through the watcher's own first listing and the
    // updates below.
    addEventListener: () => {},
  };
  vi.stubGlobal("navigator", { mediaDevices });
  const watcher = new DeviceWatcher();
  const news: string[] = [];
  watcher.on("audioInputAdded", ({ deviceId }) => news.push(`+${deviceId}`));
  watcher.on("audioInputRemoved", ({ deviceId }) => news.push(`-${deviceId}`));
  await watcher.update();

  plugged = [microphone("default"), microphone("built-in"), microphone("headset", "BT 5")];
  await watcher.update();
  expect(news).toEqual([]);
  // A missing label is made up from the kind and the place in the whole listing, here 1.
  expect(watcher.audioInputs.devices[1].label).toBe("audioinput_1");
  expect(watcher.hasBlueTooth()).toBe(true);

  plugged = [microphone("default"), microphone("built-in"), microphone("camera")];
  // Both updates see the same listing. The first to finish replaces the list, so the second finds
  // no difference and each change is told once, additions first.
  await Promise.all([watcher.update(), watcher.update()]);
  expect(news).toEqual(["+camera", "-headset"]);
});
