// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

import { QVMRCloudErrorCode } from "#media-cloud";
import { writeCall } from "#messaging";

import type { JSKov } from "../services/chat-bridge.ts";
import { JSQVMR } from "../services/media-bridge.ts";
import { startEngineModule } from "../testing/engine-module.ts";
import type { CallFailure } from "./call-failure.ts";
import { BridgedChat } from "./chat-port.ts";
import type { CoreCallback, CoreObserver } from "./edge.ts";
import { BridgedMedia } from "./media-port.ts";

const user = { sdkAppId: 1, userID: "anna", userSig: "signature" };
const room = { roomId: 0, strRoomId: "room", mediaType: 1 } as const;
const content = {
  ...room,
  command: "audioCall",
  callId: "room",
  starter: "anna",
  members: [],
} as const;

/**
 * Resolves with a signed-in media port over a fake cloud whose room methods succeed at once. A
 * test changes the outcome by replacing a method on the cloud or by queueing another result on the
 * two spies.
 */
async function startMedia() {
  const { cloud } = startEngineModule();
  // The event goes out while the method is still running, before its promise settles, so an entry
  // must be listening before it calls this. Of the codes used below, 10 stands for success and
  // negative ones for failure.
  const enterRoom = vi.fn(async () => void cloud.emit("onEnterRoom", 10));
  const exitRoom = vi.fn(async () => void cloud.emit("onExitRoom", 0));
  const quiet = ["setLocalRenderParams", "setVideoEncoderMirror", "enableAudioVolumeEvaluation"];
  const methods = Object.fromEntries(quiet.map((name) => [name, async () => {}]));
  Object.assign(cloud, methods, { enterRoom, exitRoom, muteLocalAudio: async () => {} });
  const media = new BridgedMedia(JSQVMR.createQVMR(true));
  await media.setUser(user);
  return { cloud, media, enterRoom, exitRoom };
}

test.each([
  ["a refused microphone", "MicrophoneNotAuthorized", -1101],
  ["a camera that isn't there", "CameraStartFailed", 60004],
  ["a camera that another program uses", "CameraOccupied", 60004],
] as const)("%s has one code, though the method itself ends normally", async (_, reason, code) => {
  const { cloud, media } = await startMedia();
  // The method resolves even though the device failed, so the event is the only sign of trouble.
  // Opening a device has to turn that event into a rejection with the engine's own code.
  const fail = async () => void cloud.emit("onError", QVMRCloudErrorCode[reason], "no");
  Object.assign(cloud, { startLocalAudio: fail, startLocalPreview: fail });

  // The expected code also picks the device: 60004 opens the camera, -1101 the microphone.
  const opening = code === 60004 ? media.openCamera("me", undefined) : media.openMicrophone();
  await expect(opening).rejects.toMatchObject({ code, message: "no" });
});

test("whoever is still in an old room leaves it for the new one", async () => {
  const { cloud, media, enterRoom, exitRoom } = await startMedia();
  const removed = vi.fn();
  media.on("removed", removed);
  // Only the first try is told that the user is still in a room. The second falls back to the
  // default spy and gets 10, hence two entries with one exit between them.
  enterRoom.mockImplementationOnce(
    async () => void cloud.emit("onEnterRoom", QVMRCloudErrorCode.EnterRoomRepeated),
  );
  await media.enter(room);

  expect(exitRoom).toHaveBeenCalledOnce();
  expect(enterRoom).toHaveBeenCalledTimes(2);
  // The exit in between emits onExitRoom too, but the port asked for it itself, so it must not be
  // reported as being removed from the call.
  expect(removed).not.toHaveBeenCalled();
});

test("a small picture is sent beside the usual one in group calls alone", async () => {
  const { cloud, media } = await startMedia();
  const enableSmallVideoStream = vi.fn(async () => {});
  Object.assign(cloud, { enableSmallVideoStream });
  const size = { videoWidth: 320, videoHeight: 240, videoBitrate: 150 };
  await media.enter(room);
  // The small stream is off to begin with, so a first call between two has nothing to switch.
  expect(enableSmallVideoStream).not.toHaveBeenCalled();
  await media.enter(room, true);
  await media.enter(room, true);
  await media.enter(room);
  // Three more entries make just two calls, because only a change is passed on: the first group
  // call switches it on, the second finds it on, and the call between two switches it off.
  expect(enableSmallVideoStream.mock.calls).toEqual([
    [true, size],
    [false, size],
  ]);
});

test("whoever hangs up on the way into the room doesn't get there", async () => {
  const { cloud, media, enterRoom, exitRoom } = await startMedia();
  // Nothing is awaited between these three calls, so the second leave overtakes the entry before
  // it has reached enterRoom.
  void media.leave();
  const early = media.enter(room);
  void media.leave();
  await expect(early).rejects.toMatchObject({ code: -1203 });
  expect(enterRoom).not.toHaveBeenCalled();

  let arrive = () => {};
  enterRoom.mockReturnValueOnce(new Promise((resolve) => (arrive = () => resolve(undefined))));
  const late = media.enter(room);
  // The entry takes asynchronous steps before it calls enterRoom. Waiting for that call makes sure
  // that the next leave comes in the middle of entering, not before it as above.
  await vi.waitFor(() => expect(enterRoom).toHaveBeenCalledOnce());
  void media.leave();
  // The room reports success only after the user has hung up. The entry must still fail with
  // -1203, or an ended call would come back to life.
  cloud.emit("onEnterRoom", 10);
  arrive();
  await expect(late).rejects.toMatchObject({ code: -1203 });
  // As many exits as there were calls of leave.
  expect(exitRoom).toHaveBeenCalledTimes(3);
});

test("an entry that fails after its call has ended leaves the next call alone", async () => {
  const { cloud, media, enterRoom, exitRoom } = await startMedia();
  let fail = () => {};
  // Holds the first entry open inside enterRoom until fail is called, so that it ends only when
  // the next call is already on its way.
  enterRoom.mockReturnValueOnce(new Promise((resolve) => (fail = () => resolve(undefined))));
  const early = media.enter(room);
  await vi.waitFor(() => expect(enterRoom).toHaveBeenCalledOnce());
  void media.leave();
  let arrive = () => {};
  enterRoom.mockReturnValueOnce(new Promise((resolve) => (arrive = () => resolve(undefined))));
  const next = media.enter(room);
  await vi.waitFor(() => expect(enterRoom).toHaveBeenCalledTimes(2));

  // In the test of the old room this code leads to an exit and another try. Here the first entry's
  // call is over, and an exit on its behalf would throw the next call out of its room.
  cloud.emit("onEnterRoom", QVMRCloudErrorCode.EnterRoomRepeated);
  fail();
  await expect(early).rejects.toMatchObject({ code: -1203 });
  cloud.emit("onEnterRoom", 10);
  arrive();
  await next;
  // The one exit comes from the leave above.
  expect(exitRoom).toHaveBeenCalledOnce();
});

test.each([
  ["and is in the room once the line is back", 2, undefined, 3],
  ["and gives up when it stays away", Infinity, 5500, 16],
  ["but not when nobody wants to get there any more", 2, -1203, 2],
])("whoever enters without a line tries again, %s", async (_, failures, code, tries) => {
  const { cloud, media, enterRoom } = await startMedia();
  vi.useFakeTimers();
  const roomFailed = vi.fn();
  media.on("roomFailed", roomFailed);
  enterRoom.mockImplementation(async () => {
    // The spy has already recorded the current call, so with 2 failures the calls 1 and 2 fail and
    // the third gets in.
    const isAway = enterRoom.mock.calls.length <= failures;
    cloud.emit("onEnterRoom", isAway ? -1 : 10);
    if (isAway) cloud.emit("onError", 5500, "no line");
  });
  // Both outcomes are handled at once, so a rejection while the timers are being advanced isn't
  // reported as unhandled. Success becomes undefined, failure its code.
  const entry = media.enter(room).then(
    () => undefined,
    (failure: CallFailure) => failure.code,
  );
  await vi.advanceTimersByTimeAsync(1500);
  // Two tries have been made by now. The 20 seconds that follow would leave time for more, but the
  // count has to stay at 2.
  if (code === -1203) void media.leave();
  await vi.advanceTimersByTimeAsync(20_000);

  expect(await entry).toBe(code);
  expect(enterRoom).toHaveBeenCalledTimes(tries);
  // Whoever awaits the entry learns of the failure from its rejection, so the event must stay
  // silent.
  expect(roomFailed).not.toHaveBeenCalled();
  vi.useRealTimers();
});

test("what is told late of the last room doesn't reach the next call", async () => {
  const { cloud, media } = await startMedia();
  const left = vi.fn();
  media.on("left", left);
  await media.enter(room);
  cloud.emit("onRemoteUserLeaveRoom", "ben");
  // Not awaited: from the moment leave is called, events of the old room no longer count, even
  // while the exit is still running.
  void media.leave();
  cloud.emit("onRemoteUserLeaveRoom", "carl");

  expect(left.mock.calls).toEqual([["ben"]]);
});

test("the next call isn't over when the last room is left late", async () => {
  const { cloud, media, exitRoom } = await startMedia();
  vi.useFakeTimers();
  const removed = vi.fn();
  media.on("removed", removed);
  // The exit takes 8 seconds, so its event arrives when the next entry has long been asked for. It
  // must not pass for the end of that new call.
  exitRoom.mockImplementationOnce(async () => {
    await new Promise((resolve) => setTimeout(resolve, 8000));
    cloud.emit("onExitRoom", 0);
  });
  void media.leave();
  const entry = media.enter(room);
  await vi.advanceTimersByTimeAsync(8000);
  await entry;

  expect(removed).not.toHaveBeenCalled();
  vi.useRealTimers();
});

test.each([
  ["as soon as the cancel has arrived", 20, 20],
  ["after a second without an answer", 9000, 1000],
])("who logs out in a call does so %s", async (_, answerMs, expectedMs) => {
  vi.useFakeTimers();
  const startTime = Date.now();
  const endTimes = new Map<string, number>();
  const bridge = {
    bindObserver() {},
    async callJS(name: string, _parameters: string, callback: CoreCallback) {
      // Only the cancel is slow; everything else is answered at once. The time noted for the
      // logout is therefore the time at which it was sent: 20 ms in the first case, 1000 ms in the
      // second, where the cancel is still open.
      if (name === "cancel") await new Promise((end) => setTimeout(end, answerMs));
      endTimes.set(name, Date.now() - startTime);
      callback.onSuccess({ response: "{}" });
    },
  };
  const port = new BridgedChat(bridge as unknown as JSKov);
  void port.answer("cancel", "1", content);
  void port.logout();
  await vi.runAllTimersAsync();

  expect(endTimes.get("logout")).toBe(expectedMs);
  vi.useRealTimers();
});

test.each([
  ["an answer in the group, from who gives it", "accept", 3, "team", "ben", "GROUPteam", true],
  ["an answer in the group, from somebody else", "accept", 3, "team", "carl", "GROUPteam", false],
  ["an invitation in another's name", "invite", 1, "team", "carl", "GROUPteam", false],
  ["a cancel between two", "cancel", 2, "", "ben", "C2Canna", true],
  ["a cancel in another's chat", "cancel", 2, "", "carl", "C2Ccarl", false],
  ["an answer between two, which is a signal already", "accept", 3, "", "ben", "C2Cben", false],
])("of the messages, %s counts or not", (_, action, actionType, groupID, from, chat, counts) => {
  // The port hands its observer to the bridge, which is how the test gets hold of it to play the
  // incoming messages.
  let observer!: CoreObserver;
  const bridge = { bindObserver: (bound: CoreObserver) => (observer = bound) };
  const port = new BridgedChat(bridge as unknown as JSKov);
  const heard = vi.fn();
  port.on("signal", heard);
  // The same in each case: anna invites, ben is the only one invited. What varies is who sent the
  // message and in which chat, and that decides whether it is believed.
  const signal = { inviteID: "1", inviter: "anna", groupID, inviteeList: ["ben"] };
  const data = JSON.stringify({ ...signal, actionType, data: writeCall(content) });
  const message = { from, conversationID: chat, payload: { data } };
  // The second message carries no signal data and has to be passed over without spoiling the
  // first.
  observer.onJSEvent("onNewMessageReceived", JSON.stringify([message, { payload: {} }]));

  const told = { action, ...signal, content: expect.objectContaining({ callId: "room" }) };
  // Without a signal the list of calls must be empty, since arrays have to agree in length here.
  expect(heard.mock.calls).toMatchObject(counts ? [[told]] : []);
});
