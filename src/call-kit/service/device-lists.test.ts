/*
 * Feeds three microphone lists through a fake engine and checks which device is current after
 * each, and that the cameras stay untouched.
 */
import { expect, test } from "vitest";

import { CallStore } from "../store/call-store.ts";
import { FakeCallEngine } from "../testing/fake-call-engine.ts";
import { updateDeviceList } from "./device-lists.ts";

const devicesOf = (...ids: string[]) => ids.map((deviceId) => ({ deviceId }));

test("the device in use stays the current one until it is gone", async () => {
  const store = CallStore.getInstance();
  const fake = new FakeCallEngine();
  store.update("call", "deviceList", {
    cameraList: devicesOf("front"),
    currentCamera: {},
    microphoneList: [],
    currentMicrophone: { deviceId: "headset" },
  });

  // "headset" is kept though it comes second, then "built-in" takes over as the first one left.
  // The empty list gives {}, whose missing ID equals ids.at(-1).
  for (const ids of [["built-in", "headset"], ["built-in"], []]) {
    fake.answers.getDeviceList = () => Promise.resolve(devicesOf(...ids));
    await updateDeviceList(fake.engine, "microphone");
    const { currentMicrophone, microphoneList, cameraList } = store.getData("call", "deviceList");
    expect(microphoneList).toEqual(devicesOf(...ids));
    expect(currentMicrophone.deviceId).toBe(ids.at(-1));
    expect(cameraList).toEqual(devicesOf("front"));
  }
});
