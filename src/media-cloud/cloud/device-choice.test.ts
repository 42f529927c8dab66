/*
 * Tests how a device is chosen and kept while devices come and go, with lists of made-up IDs in
 * place of hardware. A test plugs in some IDs, lets the choice read them, swaps them where needed,
 * and compares what the user holds or what was told. The first list has to come before a change,
 * because the choice finds out what came or went by comparing with the list it read last.
 */
import { expect, test } from "vitest";

import { QVMRDeviceState, QVMRDeviceType } from "../types/enumerations.ts";
import { type Device, DeviceChoice, type DeviceUser } from "./device-choice.ts";

const { QVMRDeviceTypeCamera: CAMERA, QVMRDeviceTypeMic: MICROPHONE } = QVMRDeviceType;
const {
  QVMRDeviceStateAdd: ADDED,
  QVMRDeviceStateRemove: REMOVED,
  QVMRDeviceStateActive: ACTIVE,
} = QVMRDeviceState;

function plugIn(type: QVMRDeviceType, ids: string[]) {
  const told: unknown[][] = [];
  let listed = ids;
  const user: DeviceUser = {
    deviceID: undefined,
    async switchTo(deviceID) {
      this.deviceID = deviceID;
    },
  };
  const choice = new DeviceChoice(
    { type, user, list: async () => listed.map(createDevice) },
    (deviceID, _type, state) => told.push([deviceID, state]),
  );
  // Only swaps the IDs and reports; the choice then fetches the list itself, through the closure
  // over `listed`.
  const change = (newIDs: string[]) => {
    listed = newIDs;
    return choice.handleDevicesChanged();
  };
  return { choice, user, told, change };
}

function createDevice(deviceId: string): Device {
  return { deviceId, groupId: `group of ${deviceId}`, kind: "", label: `label of ${deviceId}` };
}

test.each([
  [["a", "default", "b"], "default"],
  [["a", "b"], "a"],
  [[], undefined],
  // Before the page may use a device, each kind has one entry without an ID.
  [[""], undefined],
])("the first list, %j, chooses %s", async (ids, chosen) => {
  const { choice, user } = plugIn(MICROPHONE, ids);
  const devices = await choice.list();
  expect(devices.map(({ deviceName }) => deviceName)).toEqual(ids.map((id) => `label of ${id}`));
  expect(user.deviceID).toBe(chosen);
  expect(choice.getCurrent().deviceId).toBe(chosen ?? "");
});

// By the second list a device is in use already, so "default" isn't taken again although it would
// be the usual one.
test("a later list leaves the user's choice alone, an empty one changes nothing", async () => {
  const { choice, user } = plugIn(MICROPHONE, ["default", "a"]);
  await choice.list();
  await choice.choose("a");
  expect(await choice.choose("")).toBe(false);
  await choice.list();
  expect(user.deviceID).toBe("a");
});

// When the system chooses, the list grows from one to two: "default" is told as added, then as
// active, because no microphone was chosen by hand. When the last camera goes, nothing is left to
// switch to, so no active state follows. Lists of equal length tell no change.
test.each([
  ["another camera comes", CAMERA, ["a"], ["a", "b"], [["b", ADDED]]],
  [
    "the camera in use goes",
    CAMERA,
    ["a", "b"],
    ["b"],
    [
      ["a", REMOVED],
      ["b", ACTIVE],
    ],
  ],
  ["another camera goes", CAMERA, ["a", "b"], ["a"], [["b", REMOVED]]],
  ["the last camera goes", CAMERA, ["a"], [], [["a", REMOVED]]],
  ["another microphone comes", MICROPHONE, ["default"], ["default", "a"], [["a", ADDED]]],
  [
    "the system chooses",
    MICROPHONE,
    ["a"],
    ["default", "a"],
    [
      ["default", ADDED],
      ["default", ACTIVE],
    ],
  ],
  ["something else has changed", MICROPHONE, ["default"], ["default"], []],
] as const)("%s", async (_what, type, before, now, expected) => {
  const { choice, told, change } = plugIn(type, [...before]);
  await choice.list();
  await change([...now]);
  expect(told).toEqual(expected);
});

test("a chosen microphone stays until it is gone; from then on the system chooses again", async () => {
  const { choice, user, change } = plugIn(MICROPHONE, ["default", "a"]);
  await choice.list();
  await choice.choose("a");
  await change(["default", "a", "b"]);
  expect(user.deviceID).toBe("a");

  // Losing "a" switches to "default" and also forgets the user's choice. That is why "a" isn't
  // taken again when it comes back with the next change.
  await change(["default", "b"]);
  await change(["default", "a", "b"]);
  expect(user.deviceID).toBe("default");
});
