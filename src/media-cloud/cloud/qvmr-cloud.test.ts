/*
 * Drives a QVMRCloud from both ends without a browser or a network: the tests call its methods and
 * look at what reaches the media client, or emit client events and look at what the cloud tells.
 * createCloud gives each test a fresh cloud on two fake clients, one for the room and one for
 * device tests. The fakes note each call in `calls` and refuse those named in `failures`, and
 * `told` collects the cloud's events in their order. Many expectations compare the whole of
 * `told`, so an additional event fails them just as a missing one does.
 */
import { Emitter } from "#common";
import { ErrorCode, ErrorCodeDictionary, QVMR, RtcError } from "#media";
import { beforeEach, expect, test, vi } from "vitest";

import { ExitRoomReason, QVMRCloudErrorCode } from "../types/codes.ts";
import {
  QVMRAppScene,
  QVMRAudioQuality,
  QVMRDeviceState,
  QVMRDeviceType,
  QVMRLogLevel,
  QVMRRoleType,
  QVMRVideoStreamType,
} from "../types/enumerations.ts";
import { QVMRParams, QVMRQualityInfo } from "../types/records.ts";
import { QVMRCloud } from "./qvmr-cloud.ts";

const { OPERATION_ABORT, INVALID_OPERATION, DEVICE_ERROR, SERVER_ERROR } = ErrorCode;
const { QVMRVideoStreamTypeBig: BIG } = QVMRVideoStreamType;
const VIDEO_CALL = QVMRAppScene.QVMRAppSceneVideoCall;

/** Notes what it is asked for, and refuses what it is told to. */
function createFakeClient() {
  const calls: unknown[][] = [];
  const failures = new Map<string, { code: number; extraCode?: number }>();
  const events = new Emitter<Record<string, unknown[]>>();
  // What the emitter has, such as `on` and `emit`, works for real; any other name becomes an async
  // method that notes its call. A test can therefore put its own method on `events`, and it takes
  // precedence. Since `then` would be answered with such a method too, awaiting the fake itself
  // would never end.
  const client = new Proxy(events, {
    get(target, name: string) {
      if (name in target) return Reflect.get(target, name).bind(target) as unknown;
      return async (...args: unknown[]) => {
        // Noted before the refusal, so tests can also read the options of calls that failed.
        calls.push([name, ...args]);
        const failure = failures.get(name);
        if (failure) throw new RtcError({ ...failure, message: `${name} refused` });
      };
    },
  });
  // Gives the first argument of the latest call, whatever it is, or undefined if there was no such
  // call.
  const lastOptionsOf = (method: string) => calls.findLast(([name]) => name === method)?.[1];
  return { client: client as unknown as QVMR, events, calls, failures, lastOptionsOf };
}

function createCloud() {
  const room = createFakeClient();
  const test = createFakeClient();
  const clients = [room.client, test.client];
  // The order matters: the first client that the cloud asks for is the room's, the second the one
  // for tests.
  const cloud = new QVMRCloud(() => clients.shift()!);
  const told: unknown[][] = [];
  // Replaced on the instance, so events are noted even when nobody listens. It works because the
  // cloud's parts look up `cloud.emit` anew at each event; what is emitted during construction
  // isn't noted.
  const { emit } = cloud;
  cloud.emit = ((...event: Parameters<typeof emit>) => {
    told.push(event);
    return emit.apply(cloud, event);
  }) as typeof emit;
  return { cloud, room, test, told };
}

beforeEach(() => {
  // Globals that a browser would provide, set anew before each test.
  vi.stubGlobal("navigator", {});
  vi.stubGlobal("HTMLElement", class {});
  QVMR.setLogLevel(5);
});

/**
 * "secret" is the signature and "garden" the name of the room; the test of the log searches for
 * both words.
 */
const params = new QVMRParams(1, "anna", "secret", 0, "garden");

test("an entry tells how long it took, and uses the settings that were made before", async () => {
  const { cloud, room, told } = createCloud();
  // The second value is deliberately no boolean. The entry has to succeed all the same, and the
  // expectation below names only the audio setting.
  await cloud.setDefaultStreamRecvMode(false, "yes" as unknown as boolean);
  const framework = { api: "setFramework", params: { frameWork: 30, component: 14 } };
  await cloud.callExperimentalAPI(JSON.stringify(framework));
  await cloud.enterRoom(params, QVMRAppScene.QVMRAppSceneVoiceChatRoom);

  expect(room.lastOptionsOf("enterRoom")).toMatchObject({
    userId: "anna",
    strRoomId: "garden",
    role: "anchor",
    scene: "live",
    autoReceiveAudio: false,
    frameWorkType: 30,
    component: 14,
  });
  // The settings made before tell nothing themselves; the entry is the only event.
  expect(told).toEqual([["onEnterRoom", expect.any(Number)]]);
});

// Each row holds the client's failure, the result in onEnterRoom and the code in onError. An extra
// code of 70001 from the server is passed on negated, while 7 gives way to a plain -1 and the
// general code. An aborted entry gives a result but no onError.
test.each([
  [{ code: SERVER_ERROR, extraCode: 70_001 }, -70_001, -70_001],
  [{ code: SERVER_ERROR, extraCode: 7 }, -1, SERVER_ERROR],
  [{ code: ErrorCode.INVALID_PARAMETER }, -1, ErrorCode.INVALID_PARAMETER],
  [{ code: OPERATION_ABORT }, QVMRCloudErrorCode.EnterRoomRepeated, undefined],
  [
    { code: INVALID_OPERATION, extraCode: ErrorCodeDictionary.INVALID_OPERATION_REPEAT_CALL },
    QVMRCloudErrorCode.EnterRoomRepeated,
    QVMRCloudErrorCode.EnterRoomRepeated,
  ],
])("an entry that fails with %o tells %i first", async (failure, result, errorCode) => {
  const { cloud, room, told } = createCloud();
  room.failures.set("enterRoom", failure);
  await cloud.enterRoom(params, VIDEO_CALL);

  // The list is compared in order, so onEnterRoom has to come before onError.
  const error = ["onError", errorCode, "enterRoom refused"];
  expect(told).toEqual([["onEnterRoom", result], ...(errorCode ? [error] : [])]);
});

test("whoever chooses a quality that no browser has reads what is used in its place", async () => {
  const { cloud, room } = createCloud();
  // The spy still lets the warning through. Speech and default share the profile "standard", which
  // is why the message names the default.
  const warn = vi.spyOn(cloud._logger, "warn");
  await cloud.startLocalAudio(QVMRAudioQuality.QVMRAudioQualitySpeech);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("will use QVMRAudioQualityDefault"));
  expect(room.lastOptionsOf("startLocalAudio")).toMatchObject({ option: { profile: "standard" } });
});

test("without a signature nobody enters", async () => {
  const { cloud, room, told } = createCloud();
  await cloud.enterRoom({ ...params, userSig: "" }, VIDEO_CALL);
  // The signature is checked before the client is asked for anything, and the refusal comes as
  // onError alone, without an onEnterRoom.
  expect(room.calls).toEqual([]);
  expect(told).toEqual([["onError", QVMRCloudErrorCode.ParameterMissing, expect.any(String)]]);
});

test("whoever leaves sends nothing more, and begins the next call unmuted and without effects", async () => {
  const { cloud, room, told } = createCloud();
  await cloud.enterRoom(params, VIDEO_CALL);
  await cloud.muteLocalAudio(true);
  await cloud.muteLocalVideo(true);
  await cloud.setVirtualBackground({ enable: true, type: "blur", blurLevel: 3 });
  // Emptied in place, because lastOptionsOf reads this same array. From here on only the calls of
  // leaving and of the next call are counted.
  room.calls.length = 0;
  await cloud.exitRoom();

  // Other calls and any order are accepted here; what counts is that all four are among them.
  expect(room.calls.map(([name]) => name)).toEqual(
    expect.arrayContaining(["stopPlugin", "stopLocalVideo", "stopLocalAudio", "exitRoom"]),
  );
  expect(told.at(-1)).toEqual(["onExitRoom", ExitRoomReason.exitRoom]);

  await cloud.startLocalAudio();
  await cloud.startLocalPreview();
  await cloud.setVirtualBackground({ enable: true, type: "blur", blurLevel: 3 });
  // Both were muted before the exit, so `publish: true` shows that leaving has reset the mute.
  expect(room.lastOptionsOf("startLocalAudio")).toMatchObject({ publish: true });
  expect(room.lastOptionsOf("startLocalVideo")).toMatchObject({ publish: true });
  // One start, and not an update, shows that leaving has also forgotten the running effect. Had it
  // stayed marked as running, updatePlugin would have been called instead.
  expect(room.calls.filter(([name]) => name === "startPlugin")).toHaveLength(1);
});

// Each row holds a client event, its record and the one cloud event that must come of it. Of the
// reasons for being kicked out, only "room_disband" has its own code; "kick" and "user_time_out"
// both count as banned.
test.each([
  ["error", { code: 5500, message: "gone" }, ["onError", 5500, "gone"]],
  ["remote-user-enter", { userId: "ben" }, ["onRemoteUserEnterRoom", "ben"]],
  ["remote-user-exit", { userId: "ben" }, ["onRemoteUserLeaveRoom", "ben"]],
  ["remote-audio-unavailable", { userId: "ben" }, ["onUserAudioAvailable", "ben", false]],
  [
    "remote-video-available",
    { userId: "ben", streamType: "main" },
    ["onUserVideoAvailable", "ben", true],
  ],
  [
    "remote-video-available",
    { userId: "ben", streamType: "sub" },
    ["onUserSubStreamAvailable", "ben", true],
  ],
  ["kicked-out", { reason: "kick" }, ["onExitRoom", ExitRoomReason.banned]],
  ["kicked-out", { reason: "user_time_out" }, ["onExitRoom", ExitRoomReason.banned]],
  ["kicked-out", { reason: "room_disband" }, ["onExitRoom", ExitRoomReason.roomDisband]],
  [
    "publish-state-changed",
    { mediaType: "screen", state: "started" },
    ["onSendFirstLocalVideoFrame", QVMRVideoStreamType.QVMRVideoStreamTypeSub],
  ],
  [
    "sei-message",
    { userId: "ben", data: new Uint8Array([104, 105]).buffer },
    ["onRecvSEIMsg", "ben", '{"userId":"ben","data":{},"stringData":"hi"}'],
  ],
  [
    "device-changed",
    { type: "speaker", action: "active", device: { deviceId: "s1" } },
    [
      "onDeviceChange",
      "s1",
      QVMRDeviceType.QVMRDeviceTypeSpeaker,
      QVMRDeviceState.QVMRDeviceStateActive,
    ],
  ],
])("%s of the media client: %o", (event, record, expected) => {
  const { room, told } = createCloud();
  room.events.emit(event, record);
  expect(told).toEqual([expected]);
});

test("the network quality names those of whom the last statistics spoke, and who can't be reached", () => {
  const { room, told } = createCloud();
  const quality = {
    uplinkNetworkQuality: 1,
    downlinkNetworkQuality: 3,
    unreachableUsers: ["dora"],
  };
  // Has to come before the measurements, since the others are taken from the last statistics. It
  // tells only onStatistics, as no quality has been measured yet.
  room.events.emit("statistics", {
    rtt: 20,
    upLoss: 1,
    downLoss: 2,
    bytesSent: 3,
    bytesReceived: 4,
    localStatistics: { audio: { bitrate: 0 }, video: [] },
    remoteStatistics: [
      { userId: "ben", audio: { bitrate: 0 }, video: [] },
      {
        userId: "carol",
        audio: { bitrate: 40 },
        video: [{ width: 640, height: 360, frameRate: 15, bitrate: 500, videoType: "sub" }],
      },
    ],
  });
  room.events.emit("network-quality", quality);
  room.events.emit("network-quality", { ...quality, isLinePoor: true });
  room.events.emit("network-quality", { ...quality, downlinkNetworkQuality: 6 });

  // Skips the event names: first the statistics, then one onNetworkQuality for each of the three
  // measurements.
  const [[, statistics], [, own, others], [, ownOfPoorLine], [, ownOfBrokenLine]] = told;
  // Local audio without a bitrate and no local video leave the local array empty, and the "sub"
  // picture of carol becomes stream type 2.
  expect(statistics).toMatchObject({
    rtt: 20,
    upLoss: 1,
    downLoss: 2,
    sentBytes: 3,
    receivedBytes: 4,
    localStatisticsArraySize: 0,
    remoteStatisticsArray: [
      { userId: "ben", audioBitrate: 0 },
      { userId: "carol", audioBitrate: 40, videoBitrate: 500, width: 640, streamType: 2 },
    ],
  });
  // The own level is the uplink's 1, then 4 on a poor line, then 6 when the downlink is down.
  expect(own).toEqual(new QVMRQualityInfo("", 1));
  expect(ownOfPoorLine).toEqual(new QVMRQualityInfo("", 4));
  expect(ownOfBrokenLine).toEqual(new QVMRQualityInfo("", 6));
  // ben keeps the shared 3 although his bitrate is 0, since one silent report doesn't make him
  // lost. dora is in no statistics and is down because she is unreachable.
  expect(others).toEqual([
    new QVMRQualityInfo("ben", 3),
    new QVMRQualityInfo("carol", 3),
    new QVMRQualityInfo("dora", 6),
  ]);
});

test("whose network is gone, and is back, is told with the statistics that show it", () => {
  vi.useFakeTimers();
  const { cloud, room } = createCloud();
  const told: number[] = [];
  // Reads the first of the others, so ben has to be in the statistics before the first quality is
  // told; with an empty list this would throw.
  cloud.on("onNetworkQuality", (_, [ben]) => told.push(ben.quality));
  let bytesReceived = 0;
  const report = (bitrate: number): void => {
    vi.advanceTimersByTime(2000);
    const remoteStatistics = [{ userId: "ben", audio: { bitrate }, video: [] }];
    const localStatistics = { audio: { bitrate: 0 }, video: [] };
    // Grows with every report, so that this user still receives something while ben is silent.
    bytesReceived += 9;
    room.events.emit("statistics", { bytesReceived, localStatistics, remoteStatistics });
  };
  room.events.emit("remote-audio-available", { userId: "ben" });
  report(40);
  const levels = { uplinkNetworkQuality: 1, downlinkNetworkQuality: 1 };
  room.events.emit("network-quality", { ...levels, unreachableUsers: [] });
  for (const bitrate of [0, 0, 0, 40]) report(bitrate);
  // The first 1 comes from the measurement. The 6 and the last 1 come from statistics alone, one
  // when ben is given up and one when he is heard again; the silent reports in between tell
  // nothing more.
  expect(told).toEqual([1, 6, 1]);

  // This user's own line leaves him out.
  room.events.emit("network-quality", { ...levels, isLinePoor: true, unreachableUsers: [] });
  for (const bitrate of [0, 0, 0]) report(bitrate);
  // The first 1 is the new measurement. The second is told when ben counts as missed again, but on
  // a poor line that doesn't lower his level to 6.
  expect(told.slice(3)).toEqual([1, 1]);
  vi.useRealTimers();
});

// Each row holds the cloud's method, the client method that refuses, the extra code and the code
// that is told. The same 5302 becomes a camera or a microphone code depending on the device, but a
// failed stop keeps the general DEVICE_ERROR. `as const` keeps the method names narrow enough to
// index the cloud with.
test.each([
  ["startLocalPreview", "startLocalVideo", 5302, QVMRCloudErrorCode.CameraNotAuthorized],
  ["startLocalPreview", "startLocalVideo", 5303, QVMRCloudErrorCode.CameraOccupied],
  ["startLocalAudio", "startLocalAudio", 5302, QVMRCloudErrorCode.MicrophoneNotAuthorized],
  ["muteLocalAudio", "updateLocalAudio", 5309, QVMRCloudErrorCode.MicrophoneStartFailed],
  ["stopLocalAudio", "stopLocalAudio", 5302, DEVICE_ERROR],
] as const)("%s tells which device failed", async (method, clientMethod, extraCode, code) => {
  const { cloud, room, told } = createCloud();
  room.failures.set(clientMethod, { code: DEVICE_ERROR, extraCode });
  // Has to resolve: these failures are told by onError and don't reject.
  await cloud[method]();
  expect(told).toEqual([["onError", code, `${clientMethod} refused`]]);
});

test("a camera that runs only gets the new view; one that is being stopped isn't ready", async () => {
  const { cloud, room, told } = createCloud();
  // An aborted start is taken to mean that the camera runs already, so the same settings go to
  // updateLocalVideo.
  room.failures.set("startLocalVideo", { code: OPERATION_ABORT });
  await cloud.startLocalPreview(false, "own");
  expect(room.lastOptionsOf("updateLocalVideo")).toMatchObject({
    view: "own",
    option: { useFrontCamera: false, mirror: false },
  });
  expect(told).toEqual([["onCameraDidReady"]]);

  // The start is still refused, and now the update is too. Nothing is left to show a picture, so
  // no second onCameraDidReady may come.
  room.failures.set("updateLocalVideo", { code: OPERATION_ABORT });
  await cloud.startLocalPreview(true, "own");
  expect(told).toHaveLength(1);
});

// Type 1 mirrors the own view and type 2 doesn't; the encoder's mirror decides for the others. 1
// with false gives "view", 2 with true gives "publish". Where the encoder's mirror was never set,
// type 0 gives "both" and type 2 gives false.
test.each([
  [0, undefined, "both"],
  [1, false, "view"],
  [2, true, "publish"],
  [2, undefined, false],
])("mirror type %i, %s for others: %s", async (mirrorType, isMirroredForOthers, mirror) => {
  const { cloud, room } = createCloud();
  if (isMirroredForOthers !== undefined) await cloud.setVideoEncoderMirror(isMirroredForOthers);
  await cloud.setLocalRenderParams({ mirrorType, fillMode: 0 });
  expect(room.lastOptionsOf("updateLocalVideo")).toMatchObject({
    option: { mirror, fillMode: "cover" },
  });
});

test("pictures are sent as they were last asked for", async () => {
  const { cloud, room } = createCloud();
  const getProfile = () =>
    (room.lastOptionsOf("updateLocalVideo") as { option: { profile: unknown } }).option.profile;
  await cloud.setVideoEncoderParam({ videoResolution: 110, videoFps: 20, videoBitrate: 900 });
  // The size stays 960 by 540 and is only turned to 540 by 960. A frame rate of 0 counts as not
  // given, so 20 remains, and so does the bitrate of 900, which isn't mentioned.
  await cloud.setVideoEncoderParam({ resMode: 1, videoFps: 0 });
  expect(getProfile()).toEqual({ width: 540, height: 960, frameRate: 20, bitrate: 900 });
});

test("a changed volume never undoes that the microphone is muted", async () => {
  const { cloud, room } = createCloud();
  await cloud.setAudioCaptureVolume(50);
  // Compared in full, so that a `publish` sent along with the volume would fail. The client holds
  // volumes back for a moment, and a late `publish: true` would undo the mute that follows.
  expect(room.lastOptionsOf("updateLocalAudio")).toEqual({ option: { captureVolume: 50 } });
  await cloud.muteLocalAudio(true);
  expect(room.lastOptionsOf("updateLocalAudio")).toEqual({
    publish: false,
    option: { microphoneId: undefined, profile: "standard" },
  });
});

test("a remote picture that isn't there yet keeps its view and look", async () => {
  const { cloud, room, told } = createCloud();
  const missing = { code: INVALID_OPERATION, extraCode: 5102 };
  // The start and the update are both refused, so nothing but the cloud's own memory can hold the
  // view and the look.
  room.failures.set("startRemoteVideo", missing).set("updateRemoteVideo", missing);
  await cloud.startRemoteView("ben", "tile", BIG);
  await cloud.setRemoteRenderParams("ben", BIG, { fillMode: 0, mirrorType: 1 });
  expect(told).toEqual([]);

  room.failures.clear();
  // No view is given this time: "tile" comes from the refused start, and "cover" and the mirror
  // from the refused setting.
  await cloud.startRemoteView("ben", undefined, BIG);
  expect(room.lastOptionsOf("startRemoteVideo")).toEqual({
    userId: "ben",
    streamType: "main",
    view: "tile",
    option: { fillMode: "cover", mirror: true, small: false },
  });
});

test("the view moves to the user who sends the wanted quality", async () => {
  const { cloud, room } = createCloud();
  await cloud.startRemoteView("low", "tile", BIG);
  const streams = [
    { name: "hd", user_id: "high" },
    { name: "sd", user_id: "low" },
  ];
  // "hd" belongs to the user "high", while the view "tile" is still with "low".
  const request = { api: "switchPlaybackQuality", params: { quality: "hd", stream_list: streams } };
  await cloud.callExperimentalAPI(JSON.stringify(request));
  // muteRemoteAudio takes the user ID itself, so lastOptionsOf gives a string here. Once this call
  // is there, the start and the stop can be read without further waiting.
  await vi.waitFor(() => expect(room.lastOptionsOf("muteRemoteAudio")).toBe("high"));
  expect(room.lastOptionsOf("startRemoteVideo")).toMatchObject({ userId: "high", view: "tile" });
  expect(room.lastOptionsOf("stopRemoteVideo")).toMatchObject({ userId: "low" });
});

test("an effect that gives up can be started again; levels have a range", async () => {
  const { cloud, room, told } = createCloud();
  await cloud.setVirtualBackground({ enable: true, type: "blur", blurLevel: 3 });
  const [, , options] = room.calls.at(-1) as [string, string, { onAbort(error?: Error): void }];
  // Plays the client whose effect gives up. onAbort takes the plug-in off the running ones, so the
  // next setting has to start it again instead of updating it.
  options.onAbort();
  expect(told).toEqual([["onError", -1006, "virtual background error"]]);
  await cloud.setVirtualBackground({ enable: true, type: "image", imagePath: "beach.jpg" });
  expect(room.calls.at(-1)).toMatchObject([
    "startPlugin",
    "VirtualBackground",
    { src: "beach.jpg" },
  ]);

  // The first argument is not a level; the three after it are. They are divided by 9 for the
  // client, so 9 becomes 1.
  await cloud.setBeautyStyle(0, 9, 0, 0);
  expect(room.calls.at(-1)).toEqual([
    ...["startPlugin", "BasicBeauty", { beauty: 1, brightness: 0, ruddy: 0 }],
  ]);
  // Unlike a failure of the client, a level out of range rejects, and it does so before any
  // plug-in is touched.
  await expect(cloud.setBeautyStyle(0, 5, -1, 0)).rejects.toThrow(
    "whitenessLevel must be between 0 and 9",
  );
});

test("effects can be loaded early, for calls and for the test of the camera", async () => {
  const { cloud, room, test: testClient } = createCloud();
  await cloud.useVirtualBackground("/effects");
  await cloud.useBeautyStyle();
  // Both plug-ins go to both clients, in the order in which they were asked for, and only the
  // first with a path.
  const installed = ["VirtualBackground", "BasicBeauty"].map((Name, index) => [
    "use",
    { plugin: expect.objectContaining({ Name }), assetsPath: index === 0 ? "/effects" : undefined },
  ]);
  expect(room.calls).toEqual(installed);
  expect(testClient.calls).toEqual(installed);
});

test("an effect that still loads when the call ends is not in the next one", async () => {
  const { cloud, room } = createCloud();
  const loads: (() => void)[] = [];
  const startPlugin = vi.fn(() => new Promise<void>((resolve) => loads.push(resolve)));
  // Found on the emitter before the fake's general method, so these starts are counted by the mock
  // and don't appear in `calls`.
  Object.assign(room.events, { startPlugin });
  const blur = () => cloud.setVirtualBackground({ enable: true, type: "blur", blurLevel: 3 });
  const early = blur();
  await cloud.exitRoom();
  // The stop comes although the start hasn't finished, because the plug-in counts as running from
  // the moment it is asked for.
  expect(room.calls).toContainEqual(["stopPlugin", "VirtualBackground"]);

  loads[0]();
  await early;
  // Not awaited, since nobody resolves this second load. A second startPlugin shows that the late
  // end of the first one didn't mark the effect as running again.
  void blur();
  expect(startPlugin).toHaveBeenCalledTimes(2);
});

test("secrets stay out of the log", async () => {
  const { cloud } = createCloud();
  // Watches where the log lines arrive, so the entry and the experimental call are both covered.
  const write = vi.spyOn(QVMR._loggerManager, "log");
  const login = { sdkAppId: 1, userId: "anna", userSig: "secret", privateMapKey: "secret" };
  await cloud.enterRoom({ ...params, privateMapKey: "secret" }, VIDEO_CALL);
  await cloud.callExperimentalAPI(JSON.stringify({ api: "unknown", params: login }));

  const lines = write.mock.calls.map((line) => JSON.stringify(line)).join();
  // These two words prove that both calls were logged; without them, an empty log would pass the
  // check for "secret" as well.
  expect(lines).toContain("garden");
  expect(lines).toContain("unknown");
  expect(lines).not.toContain("secret");
});

test("the shared cloud has further ones, which end with it", async () => {
  const shared = QVMRCloud.getQVMRShareInstance(() => createFakeClient().client);
  // Without a factory, the existing instance comes back.
  expect(QVMRCloud.getQVMRShareInstance()).toBe(shared);
  const create = vi.spyOn(QVMR, "create").mockImplementation(() => createFakeClient().client);
  const further = shared.createSubCloud();
  expect(further?.createSubCloud()).toBeUndefined();
  // Two clients for the one further cloud, and none for the attempt to create another from it.
  expect(create).toHaveBeenCalledTimes(2);

  const listener = vi.fn();
  further?.on("onError", listener);
  shared.destroy();
  // The listener was put on the further cloud, but destroying the shared one has removed it.
  further?.emit("onError", 1, "late");
  expect(listener).not.toHaveBeenCalled();
  expect(QVMRCloud.getQVMRShareInstance(() => createFakeClient().client)).not.toBe(shared);
  // The shared instance outlives a test unless it is destroyed, and the line above has just
  // created a new one.
  QVMRCloud.destroyQVMRShareInstance();
});

// Each row holds the level, the wish to upload and what the client gets for them. An unknown level
// such as 9 becomes 2, and uploading is on unless it is refused.
test.each([
  [QVMRLogLevel.QVMRLogLevelFatal, undefined, 4, true],
  [9 as QVMRLogLevel, false, 2, false],
])("log level %i", (level, isUploaded, clientLevel, isUploadedByClient) => {
  // Mocked, so that the real level of the log stays as it is.
  const setLevel = vi.spyOn(QVMR, "setLogLevel").mockReturnValue();
  QVMRCloud.setLogLevel(level, isUploaded);
  expect(setLevel).toHaveBeenCalledWith(clientLevel, isUploadedByClient);
});

test("a role is told as number and word", async () => {
  const { cloud, told } = createCloud();
  await cloud.switchRole(QVMRRoleType.QVMRRoleAnchor);
  // 20 is the role's number in the cloud, and "anchor" the word that the client uses for it, as in
  // an entry.
  expect(told).toEqual([["onSwitchRole", 0, "switch role success, role = 20, anchor"]]);
});
