// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

import type { CallCoreEdge } from "./call-core/edge.ts";
import { QEPCallEngine } from "./engine.ts";
import { startEngineModule } from "./testing/engine-module.ts";

type Core = CallCoreEdge<unknown>;

let engine: QEPCallEngine;
let logger: ReturnType<typeof startEngineModule>["logger"];
/**
 * Plays the core's part: a test calls it to hand the engine an event with its JSON text.
 */
let tell: (event: string, text: string) => void;
/** What the core has been asked for. */
let asked: string[];
/**
 * Error codes by operation name. The fake core refuses what is listed here and lets everything
 * else succeed.
 */
let refused: Record<string, number>;
let askBrowser: ReturnType<typeof vi.fn>;

beforeEach(() => {
  vi.spyOn(console, "info").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  asked = [];
  refused = {};
  askBrowser = vi.fn(async () => ({ getTracks: () => [] }));
  // The check for WebRTC needs this name to exist. Removing the stub is how a later test gets a
  // browser without calls.
  vi.stubGlobal("RTCPeerConnection", class {});
  Object.defineProperty(navigator, "mediaDevices", {
    configurable: true,
    value: { getUserMedia: askBrowser },
  });

  const { module, cloud, logger: log } = startEngineModule();
  logger = log;
  class FakeCore implements Core {
    callAPI(...[name, args, onSuccess, onError]: Parameters<Core["callAPI"]>): void {
      // Noted before the answer, so refused operations appear in the list too.
      asked.push(`${name} ${args}`);
      if (refused[name]) onError(refused[name], "refused");
      else onSuccess('{"callId":"1"}');
    }
    startRemoteView(...[args, onPlaying]: Parameters<Core["startRemoteView"]>): void {
      asked.push(`startRemoteView ${args}`);
      onPlaying("{}");
    }
    getQVMRCloud = () => cloud;
    /**
     * The engine's constructor registers its observer here, so tell belongs to the engine made
     * last.
     */
    setObserver = (observer: typeof tell) => (tell = observer);
    delete(): void {}
  }
  // The module has to be set before an engine is made, or the constructor throws. The instance is
  // static: unless it is cleared, createInstance would return the engine of the test before, with
  // its old core.
  QEPCallEngine.setModule(Object.assign(module, { QEPCallEngineWASM: FakeCore as never }));
  QEPCallEngine.instance = null;
  engine = QEPCallEngine.createInstance({ SDKAppID: 7 });
});

const call = { userIDList: ["ben"], type: 1 } as const;

test("reports of use go where the page says, and without that nowhere", () => {
  const getAddress = () => (logger.updateEsConfig.mock.lastCall as [{ url: string }])[0].url;
  expect(getAddress()).toBe("");
  // The engine exists already, yet the address of this later call still counts.
  QEPCallEngine.createInstance({ SDKAppID: 7, reportAddress: "https://reports.example" });
  expect(getAddress()).toMatch(/^https:\/\/reports\.example\/v4\/.*\?sdkappid=7$/);
});

test("operations travel as JSON, with what is missing in its place", async () => {
  const answer = await engine.calls(call);
  await engine.openCamera("localVideo");
  // No such quality is in the engine's map, so null takes its place in the request below.
  await engine.setVideoQuality("4K");
  await engine.startRemoteView({
    userID: "ben",
    videoViewDomID: "ben",
    options: { objectFit: "contain" },
  });

  expect(answer).toEqual({ code: 0, message: "success", data: { callId: "1" } });
  const room = '"room_id":{"int_room_id":0,"str_room_id":""}';
  // The texts fix the order of the arguments, which is all the core has to tell them apart. No
  // offline_push_info shows up, because JSON.stringify drops properties that are undefined.
  expect(asked).toEqual([
    `calls ["",["ben"],1,{${room},"timeout":30,"user_data":""}]`,
    'openCamera [-1,"localVideo"]',
    "setVideoEncoderParams [null,0]",
    'startRemoteView ["ben","ben"]',
    'setVideoRenderParams ["ben",1,0]',
  ]);
});

test("the others hear of a hang-up although the devices don't close", async () => {
  // hangup() starts both closings and only logs their failures, so these codes must not reach its
  // caller.
  refused = { closeCamera: -1, closeMicrophone: -1 };
  await engine.hangup();

  expect(asked).toContain("hangup {}");
});

test.each([
  ["microphone", () => engine.accept(), "accept {}"],
  ["camera", () => engine.openCamera("localVideo"), 'openCamera [-1,"localVideo"]'],
])(
  "a late yes to the %s reaches no other call, and none waits for it",
  async (_, start, request) => {
    let allow!: (stream: unknown) => void;
    // Only the first question stays open. The second start gets the stream that beforeEach has set
    // up.
    askBrowser.mockReturnValueOnce(new Promise((resolve) => (allow = resolve)));
    const early = start();
    // The end of the call also forgets that the operation is running. Otherwise the second start
    // would be rejected as a repeated call.
    tell("ON_CALL_NOT_CONNECTED", '{"callId":"1","reason":"cancelled"}');
    await start();
    expect(asked).toEqual([request]);

    // The yes comes when the second start is through. The first must then fail and leave the list
    // of requests as it was.
    allow({ getTracks: () => [] });
    await expect(early).rejects.toMatchObject({ code: -1203 });
    expect(asked).toEqual([request]);
  },
);

test.each([
  ["the user", async () => engine.closeCamera()],
  ["a switch to voice", async () => tell("CALL_TYPE_CHANGED", '{"newCallType":1}')],
])("a camera that %s has closed doesn't open late", async (_, close) => {
  let allow!: (stream: unknown) => void;
  askBrowser.mockReturnValueOnce(new Promise((resolve) => (allow = resolve)));
  const opening = engine.openCamera("localVideo");
  // The closing has to happen while the browser still asks: only then is there a wish to cancel.
  await close();
  allow({ getTracks: () => [] });

  await expect(opening).rejects.toMatchObject({ code: -1203 });
  expect(asked.join()).not.toContain("openCamera");
});

test("a browser without calls neither places nor takes one, and the caller hears a refusal", async () => {
  // Takes RTCPeerConnection away again, while the fake mediaDevices stays, so the refusal comes
  // from the check for WebRTC and not from the microphone.
  vi.unstubAllGlobals();
  for (const start of [() => engine.calls(call), () => engine.accept()]) {
    asked = [];
    await expect(start()).rejects.toMatchObject({ code: 60006 });
    expect(asked).toEqual(["reject {}"]);
  }
});

test("a call that waits for the microphone is placed, unless the user hangs up", async () => {
  const placing = engine.calls(call);
  // The end of somebody else's invitation. Placing a call listens only to hangUps, so the request
  // still goes out.
  tell("ON_CALL_NOT_CONNECTED", '{"callId":"other","reason":"cancelled"}');
  await placing;
  expect(asked).toHaveLength(1);

  const unwanted = engine.calls(call);
  // The question for the microphone is still open here, so the core gets ringAgain instead of
  // hangup.
  await engine.hangup();
  await expect(unwanted).rejects.toMatchObject({ code: -1203 });
  // Whoever calls meanwhile isn't declined.
  expect(asked.filter((request) => /hangup|ring/.test(request))).toEqual(["ringAgain {}"]);
  // No question is open any more, so this one is an ordinary hang-up.
  await engine.hangup();
  expect(asked.at(-1)).toBe("hangup {}");
});

test.each([
  ["answers", () => engine.accept()],
  ["calls somebody", () => engine.calls(call)],
])("who %s without a microphone declines the call that rings", async (_, start) => {
  askBrowser.mockRejectedValue(new DOMException("no", "NotAllowedError"));

  await expect(start()).rejects.toMatchObject({ code: -1101 });
  expect(asked).toEqual(["reject {}"]);
});

test("a device that comes is listed without being opened", async () => {
  const microphones = [{ deviceId: "headset" }];
  const getMicDevicesList = vi.fn(async () => microphones);
  const getCurrent = () => microphones[0];
  // The engine's device lists hold this same cloud object, so methods replaced now are the ones
  // they call.
  Object.assign(engine.getQVMRCloudInstance(), {
    getMicDevicesList,
    getSpeakerDevicesList: getMicDevicesList,
    getCurrentCameraDevice: getCurrent,
    getCurrentMicDevice: getCurrent,
    getCurrentSpeakerDevice: getCurrent,
  });
  const told: unknown[] = [];
  // Listening for this event is what makes the engine watch the cloud for device changes.
  engine.on("DEVICED_UPDATED", ({ microphoneList }) => told.push(microphoneList));
  const plugIn = async () => {
    const before = told.length;
    engine.getQVMRCloudInstance().emit("onDeviceChange", "headset", 0, 0);
    // The handler reads its list asynchronously, so the test waits until one more update has been
    // told.
    await vi.waitFor(() => expect(told.length).toBeGreaterThan(before));
  };
  await plugIn();
  expect(getMicDevicesList).not.toHaveBeenCalled();
  expect(askBrowser).not.toHaveBeenCalled();

  // Placing the call gets the microphone allowed. From then on a change may read the list.
  await engine.calls(call);
  await plugIn();
  expect(await engine.getDeviceList("speaker")).toEqual(microphones);
  // The speaker shares the permission for audio, so its list needs no second question.
  expect(askBrowser).toHaveBeenCalledOnce();
  // The first update came before the permission and holds an empty list, the second holds the
  // headset.
  expect(told).toEqual([[], microphones]);
});

test("an operation doesn't run twice at once", async () => {
  const first = engine.calls(call);
  // The first call still waits for its microphone, which keeps the operation marked as running.
  await expect(engine.calls(call)).rejects.toMatchObject({
    code: -1204,
    message:
      "you are already calls(), cannot repeated call 'calls'. 你已经调用 calls(), 请勿重复调用 'calls'。",
  });
  await first;
  await engine.calls(call);

  expect(asked).toHaveLength(2);
});

test("events are told, some under their older names too", () => {
  const heard: unknown[] = [];
  const events = ["ON_CALL_NOT_CONNECTED", "USER_ENTER"] as const;
  for (const event of events) engine.on(event, (contents) => heard.push(contents));
  tell("ON_CALL_NOT_CONNECTED", '{"callId":"1"}');
  tell("USER_ENTER", "");

  // Empty text decodes to no contents, so USER_ENTER arrives with undefined.
  expect(heard).toEqual([{ callId: "1" }, undefined]);
});

test("no report holds a signature or the messaging client", async () => {
  // The client is an option of the constructor, which runs only if there is no instance yet.
  QEPCallEngine.instance = null;
  const kov = { secret: "the whole client" } as never;
  engine = QEPCallEngine.createInstance({ SDKAppID: 7, kov });
  await engine.login({ userID: "anna", userSig: "secret signature" });

  // Searches all information reports as one text, so a secret would be found at any depth.
  const reports = JSON.stringify(logger.info.mock.calls);
  expect(reports).toContain("login.start");
  expect(reports).not.toMatch(/secret signature|the whole client/);
  expect(logger.updateEsConfig).toHaveBeenCalledWith({ url: "", table: "kovweb-qvmrcalling" });
});
