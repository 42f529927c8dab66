// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

import type { EngineEvents } from "#call-engine";
import { QEPStore } from "#chat-engine";

import { CallStore } from "../store/call-store.ts";
import { FakeCallEngine, settle } from "../testing/fake-call-engine.ts";
import type { ChatInstance } from "./call-engine.ts";
import { CallService } from "./call-service.ts";

/**
 * Whoever isn't listed gets an empty nick from profilesOf, and is then shown by the user ID, as
 * dora is in the group test.
 */
const names = new Map([
  ["ben", "Ben"],
  ["carl", "Carl"],
]);
const profilesOf = (userIDs: readonly string[]) =>
  userIDs.map((userID) => ({ userID, nick: names.get(userID) ?? "", avatar: "" }));
const chat = {
  getMyProfile: async () => ({ code: 0, data: { userID: "anna", nick: "Anna", avatar: "" } }),
  // Reports every ID as a failure, so nobody is a friend and the names have to come from
  // getUserProfile.
  getFriendProfile: async ({ userIDList }: { userIDList: string[] }) => ({
    code: 0,
    data: { friendList: [], failureUserIDList: userIDList.map((userID) => ({ userID })) },
  }),
  getUserProfile: async ({ userIDList }: { userIDList: string[] }) => ({
    code: 0,
    data: profilesOf(userIDList),
  }),
} as unknown as ChatInstance;
/**
 * Tests spread this and change one field, to log in with a newer signature or as another user.
 */
const login = { userID: "anna", userSig: "signature", sdkAppID: 1, kov: chat };

const store = CallStore.getInstance();
const state = () => store.getData("call");
const namesOfOthers = () => state().remoteUserInfoList.map((user) => user.displayUserInfo);
/**
 * The code of an error decides what the user reads. The table of failed calls further down pairs
 * these two with their texts.
 */
const refused = Object.assign(new Error("refused"), { code: -1101 });
const insecure = Object.assign(new Error("http"), { code: 30000 });

let fake: FakeCallEngine;
let service: CallService;
let heard: unknown[];

beforeEach(async () => {
  // The store is one object for all tests, so what the last test left has to go before a new
  // service reads it.
  store.reset("call");
  fake = new FakeCallEngine();
  // The factory hands out this one fake, so a test can send events to the service and see which
  // engine methods it called.
  service = new CallService(async () => fake.engine);
  // Services of earlier tests watch the same store.
  const entries: unknown[] = [];
  // The callbacks below close over entries, not heard. A service of an earlier test therefore
  // writes into its own old array and can't add to this one.
  heard = entries;
  service.settings.setCallback({
    beforeCalling: () => entries.push("before"),
    afterCalling: () => entries.push("after"),
    statusChanged: ({ oldStatus, newStatus }) => entries.push(`${oldStatus} > ${newStatus}`),
  });
  await service.init(login);
  // Logging in has been recorded too. Taking it out here lets each test compare with its own
  // requests alone.
  fake.takeAsked();
});

/**
 * Ben calls anna alone, by voice. Tests spread this and override the caller, the media type or the
 * group.
 */
const invitation: EngineEvents["ON_CALL_RECEIVED"] = {
  callId: "call",
  callerId: "ben",
  callMediaType: 1,
  inviteData: { callType: 1 },
  calleeIdList: ["anna"],
  chatGroupID: "",
  roomID: 0,
  strRoomID: "room",
  userData: "",
};

/** What the engine answers when it has placed a call. */
const PLACED = { code: 0, data: {} };

/** An answer that comes when a test wants it. */
function openAnswer() {
  // The executor of a promise runs at once, so resolve is set before the function returns. The
  // assertion tells the type checker so.
  let resolve!: (answer: unknown) => void;
  const promise = new Promise((resolvePromise) => (resolve = resolvePromise));
  return { answer: () => promise, resolve };
}

test("a video call rings, connects and ends, and leaves a clean store", async () => {
  await service.calls({ userIDList: ["ben"], type: 2 });
  await settle();
  // No openMicrophone yet: while it rings the microphone only counts as available in the store,
  // and the engine opens it when the call begins.
  expect(fake.takeAsked()).toEqual(["calls", "setVideoQuality", "openCamera"]);
  expect(state()).toMatchObject({
    callStatus: "calling",
    callRole: "caller",
    callTips: "caller calling message",
    isClickable: true,
    roomID: "room",
    roomIdType: 2,
    localUserInfo: { isAudioAvailable: true, isVideoAvailable: true },
  });
  expect(namesOfOthers()).toEqual(["Ben"]);

  await fake.tell("USER_ENTER", { userID: "ben" });
  await fake.tell("ON_CALL_BEGIN", { callId: "call" });
  expect(fake.takeAsked()).toEqual(["openMicrophone"]);
  // The big screen goes to the first remote user once a video call of two connects.
  expect(state()).toMatchObject({ callStatus: "connected", bigScreenUserId: "ben" });

  await fake.tell("CALLING_END", { callId: "call", reason: "hangup", duration: 1 });
  expect(state()).toMatchObject({
    callStatus: "idle",
    callRole: "unknown",
    remoteUserInfoList: [],
    localUserInfo: { userId: "anna", isAudioAvailable: false, isVideoAvailable: false },
  });
  // The order is part of the contract. The dialing status is told before beforeCalling runs, and
  // endCall runs afterCalling before it resets the store and tells the idle status.
  expect(heard).toEqual([
    "idle > dialing-c2c",
    "before",
    "dialing-c2c > calling-c2c-video",
    "after",
    "calling-c2c-video > idle",
  ]);
});

test("a poor network is told until it is good again, and the other's once nothing comes of them", async () => {
  await fake.tell("ON_CALL_RECEIVED", invitation);
  await service.accept();
  const own = { text: "The network is poor during your current call", duration: 0 };
  const others = { text: "The other user network is poor during the current call", duration: 0 };
  // Each row holds anna's quality, ben's quality and the tip. For anna 3 is still fine and 4 is
  // poor; for ben 5 passes and 6 doesn't. In the row with 6 and 6 her own tip wins, and with 1 and
  // 6 ben's is shown.
  for (const [anna, ben, tip] of [
    [3, 5, ""],
    [4, 5, own],
    [6, 6, own],
    [1, 6, others],
    [1, 1, ""],
  ] as const) {
    const networkQualityList = [
      { userId: "anna", quality: anna },
      { userId: "ben", quality: ben },
    ];
    await fake.tell("ON_USER_NETWORK_QUALITY_CHANGED", { networkQualityList });
    expect(state().callTips).toEqual(tip);
  }
});

test("people of whom there is a chat have their names at once, also without a network", async () => {
  const userProfile = { userID: "ben", nick: "Benjamin" };
  // The ID of the conversation is C2C followed by the user ID. The remark Benny is preferred to
  // the nick Benjamin.
  const conversationList = [{ conversationID: "C2Cben", remark: "Benny", userProfile }];
  vi.spyOn(QEPStore.getInstance(), "getData").mockReturnValue(conversationList);
  // With this lookup failing, the name can only come from the conversation list.
  vi.spyOn(chat, "getFriendProfile").mockRejectedValueOnce(new Error("no network"));
  await fake.tell("ON_CALL_RECEIVED", invitation);
  expect(namesOfOthers()).toEqual(["Benny"]);
  expect(state().callerUserInfo.displayUserInfo).toBe("Benny");
  // The spies sit on the shared store and the shared chat object, so they would reach into the
  // tests that follow.
  vi.restoreAllMocks();
});

test("whoever finds no room for pictures reads why, and turns the camera on again by hand", async () => {
  const tell = async (isSoundAlone: boolean) => {
    // Emitting gives no promise to wait for, so settle lets the work it sets off run to its end.
    fake.cloud.emit("onSoundAloneChanged", isSoundAlone);
    await settle();
  };
  const tip = { text: "sound alone", duration: 0 };
  await service.calls({ userIDList: ["ben"], type: 2 });
  await settle();
  fake.takeAsked();

  await tell(true);
  expect(fake.takeAsked()).toEqual(["closeCamera"]);
  await fake.tell("ON_CALL_BEGIN", { callId: "call" });
  await service.media.openCamera("localVideo");
  // While there is sound alone, a press on the camera button must not reach the engine, and the
  // store must keep the camera as closed.
  expect(fake.takeAsked()).not.toContain("openCamera");
  expect(state()).toMatchObject({ callTips: tip, localUserInfo: { isVideoAvailable: false } });

  await tell(false);
  expect(state().callTips).toMatchObject({ text: "pictures again" });
  // The camera isn't opened again by itself when pictures are possible; that takes the press
  // below.
  expect(fake.takeAsked()).toEqual([]);
  await service.media.openCamera("localVideo");
  expect(state()).toMatchObject({ localUserInfo: { isVideoAvailable: true } });
});

test("whoever is called sees who rings, answers and is heard", async () => {
  await fake.tell("ON_CALL_RECEIVED", invitation);
  expect(state()).toMatchObject({
    callStatus: "calling",
    callRole: "callee",
    isGroup: false,
    callTips: "callee calling audio message",
    callerUserInfo: { userId: "ben", displayUserInfo: "Ben" },
  });

  // The engine may tell that the call has begun before it answers accept. The fake does it in that
  // order.
  fake.answers.accept = async () => {
    await fake.tell("ON_CALL_BEGIN", { callId: "call" });
    return { code: 0 };
  };
  await service.accept();
  // The microphone comes before the video quality because the call begins while accept is still
  // unanswered, and media.start runs only after the answer.
  expect(fake.takeAsked()).toEqual(["accept", "openMicrophone", "setVideoQuality"]);
  expect(state()).toMatchObject({
    callStatus: "connected",
    isClickable: true,
    localUserInfo: { isAudioAvailable: true, isVideoAvailable: false },
  });
});

test("who mutes himself while it rings isn't heard when the other side answers", async () => {
  await service.calls({ userIDList: ["ben"], type: 1 });
  // The choice made while it rings has to outlast the start of the call, which would otherwise
  // open the microphone.
  await service.media.closeMicrophone();
  fake.takeAsked();

  await fake.tell("ON_CALL_BEGIN", { callId: "call" });
  expect(fake.takeAsked()).toEqual([]);
  expect(state().localUserInfo.isAudioAvailable).toBe(false);
});

test("a camera that was tried and closed while it rang stays closed in this call alone", async () => {
  // The second round runs on the same service. If the closed camera of the first were remembered
  // beyond its call, the second would wrongly start without a picture.
  for (const isTried of [true, false]) {
    await fake.tell("ON_CALL_RECEIVED", { ...invitation, callMediaType: 2 });
    if (isTried) {
      await service.media.openCamera("localVideo");
      await service.media.closeCamera();
      fake.takeAsked();
    }
    await service.accept();
    expect(fake.takeAsked().includes("openCamera")).toBe(!isTried);
    expect(state().localUserInfo.isVideoAvailable).toBe(!isTried);
    // Brings the status back to idle, so that the invitation of the next round is taken.
    await service.hangup();
  }
});

test("when both call each other, the call begins before it is placed, with an open microphone", async () => {
  // The call is connected before calls has its answer. What follows the answer must still count as
  // the same call and must not set the status back.
  fake.answers.calls = async () => {
    await fake.tell("ON_CALL_BEGIN", { callId: "call" });
    return PLACED;
  };
  await service.calls({ userIDList: ["ben"], type: 1 });
  expect(fake.takeAsked()).toContain("openMicrophone");
  expect(state()).toMatchObject({ callStatus: "connected", callRole: "caller" });
});

// Code 65535 stands here twice: with the message NotReadableError it reads as an unavailable
// microphone, with another message as a plain call error.
test.each([
  ["calls", refused, "no microphone access"],
  ["calls", Object.assign(new Error("none"), { code: 60003 }), "microphone-unavailable"],
  ["calls", Object.assign(new Error("odd"), { code: 65535 }), "call-error"],
  [
    "calls",
    Object.assign(new Error("NotReadableError"), { code: 65535 }),
    "microphone-unavailable",
  ],
  [
    "calls",
    Object.assign(new Error("time"), { code: 2805 }),
    "The network is poor during your current call",
  ],
  ["accept", refused, "no microphone access"],
  ["calls", insecure, "environment-detection-failed"],
  ["accept", insecure, "environment-detection-failed"],
] as const)("a failed %s (%s) tells why and frees the page", async (operation, error, text) => {
  const toasts: unknown[] = [];
  store.watch("call", { toastInfo: ({ content }) => toasts.push(content) });
  fake.answers[operation] = async () => {
    // For accept the call is over before the error arrives. The user must still read the reason,
    // yet the call may not be ended a second time.
    if (operation === "accept")
      await fake.tell("ON_CALL_NOT_CONNECTED", { callId: "call", reason: "rejected" });
    throw error;
  };

  if (operation === "calls") {
    // A failed calls passes the error on to whoever asked for the call, while accept only shows it
    // and resolves.
    await expect(service.calls({ userIDList: ["ben"], type: 1 })).rejects.toBe(error);
  } else {
    await fake.tell("ON_CALL_RECEIVED", invitation);
    await service.accept();
  }
  expect(toasts).toEqual([text]);
  // One entry proves that the call was ended once, although both the event and the error could
  // have done it.
  expect(heard.filter((entry) => entry === "after")).toHaveLength(1);
  expect(state().callStatus).toBe("idle");
});

test.each([
  [undefined, "call-error"],
  [20007, "blacklist-user-tips"],
  [10017, "not-support-multi-call"],
])("a call that the service doesn't take says so once (%s)", async (code, text) => {
  const toasts: unknown[] = [];
  store.watch("call", { toastInfo: ({ content }) => toasts.push(content) });
  fake.answers.calls = async () => {
    // The codes come as an event ahead of the end of the call, and that end must not add a second
    // toast.
    if (code) await fake.tell("ERROR", { code, message: "" });
    await fake.tell("ON_CALL_NOT_CONNECTED", { callId: "call", reason: "refused" });
    // By now the call is gone, so calls drops this error and resolves. Were it told as well, code
    // 2805 would bring the text about a poor network.
    throw Object.assign(new Error("no answer"), { code: code ?? 2805 });
  };
  await service.calls({ userIDList: ["ben"], type: 1 });
  expect(toasts).toEqual([text]);
  expect(state().callStatus).toBe("idle");
});

test("a caller reads that the call has failed when somebody accepts and never comes", async () => {
  const toasts: unknown[] = [];
  store.watch("call", { toastInfo: ({ content }) => toasts.push(content) });
  await service.calls({ userIDList: ["ben"], type: 1 });
  await fake.tell("ON_CALL_NOT_CONNECTED", { callId: "call", reason: "alone" });
  expect(toasts).toEqual(["call-error"]);
});

test("what an operation brings after its call has ended changes nothing", async () => {
  const late = openAnswer();
  fake.answers.calls = late.answer;
  const placed = service.calls({ userIDList: ["ben"], type: 2 });
  // Lets the request reach the engine, so that the hang-up meets a call that is still waiting for
  // its answer.
  await settle();
  await service.hangup();
  expect(heard.at(-1)).toBe("dialing-c2c > idle");

  // A new call is on the screen before the old answer arrives. This is what the old operation
  // could spoil.
  await fake.tell("ON_CALL_RECEIVED", { ...invitation, callerId: "carl" });
  late.resolve(PLACED);
  await placed;
  // Neither the video quality nor the camera is asked for, so the late answer has started no media
  // for carl's call.
  expect(fake.takeAsked()).toEqual(["calls", "hangup"]);
  expect(state()).toMatchObject({ callRole: "callee", isClickable: false });
});

test("whoever has hung up can call again, whatever the last call still waits for", async () => {
  fake.answers.calls = openAnswer().answer;
  // This promise never settles, so it can't be awaited. Its unfinished operation must not block
  // the next calls.
  void service.calls({ userIDList: ["ben"], type: 1 });
  await settle();
  await service.hangup();

  fake.answers.calls = async () => PLACED;
  await service.calls({ userIDList: ["carl"], type: 1 });
  expect(state()).toMatchObject({ callStatus: "calling", isClickable: true });
  expect(namesOfOthers()).toEqual(["Carl"]);
});

test("an invitation leaves a call alone that is being placed, and so does its end", async () => {
  const question = openAnswer();
  fake.answers.calls = question.answer;
  const placed = service.calls({ userIDList: ["ben"], type: 1 });
  // The call to ben has no answer yet when carl's invitation and its end arrive. Both carry
  // another call ID and must leave the role, the status and the list of ben's call alone.
  await fake.tell("ON_CALL_RECEIVED", { ...invitation, callerId: "carl", callId: "other" });
  await fake.tell("ON_CALL_NOT_CONNECTED", { callId: "other", reason: "cancelled" });
  question.resolve(PLACED);
  await placed;
  expect(state()).toMatchObject({ callStatus: "calling", callRole: "caller", isClickable: true });
});

test("in a group people are invited, decline, come and leave", async () => {
  const toasts: unknown[] = [];
  store.watch("call", { toastInfo: ({ content }) => toasts.push(content) });
  await service.calls({ userIDList: ["ben", "carl"], type: 1, chatGroupID: "family" });
  // Ben is in the list already, so nobody is left to add and the engine isn't asked.
  await service.inviteUser({ userIDList: ["ben"] });
  expect(fake.takeAsked()).not.toContain("inviteUser");

  // Ben is known and the second dora is dropped, because the filter adds each new ID to the known
  // ones as it goes. One dora is appended.
  await service.inviteUser({ userIDList: ["ben", "dora", "dora"] });
  expect(namesOfOthers()).toEqual(["Ben", "Carl", "dora"]);
  await fake.tell("USER_ENTER", { userID: "ben" });
  await fake.tell("REJECT", { userID: "carl" });
  // Emil was never in this call but is named in the toast all the same.
  await fake.tell("NO_RESP", { userIDList: ["dora", "emil"] });
  // Carl has declined and is invited anew, so he returns to the list. The same event about anna
  // adds nobody, as she is the local user.
  await fake.tell("ON_USER_INVITING", { userID: "carl" });
  await fake.tell("ON_USER_INVITING", { userID: "anna" });
  await fake.tell("USER_LEAVE", { userID: "ben" });

  expect(toasts).toEqual([
    { key: "reject call", options: { userList: "Carl" } },
    { key: "timeout", options: { userList: "dora,emil" } },
    { key: "end call", options: { userList: "Ben" } },
  ]);
  expect(namesOfOthers()).toEqual(["Carl"]);
  // No ON_CALL_BEGIN was told in this test, and the call still counts as connected, even after ben
  // has left.
  expect(state().callStatus).toBe("connected");

  // Ben is put on the list before the engine is asked. When it refuses he has to be taken off
  // again, or he could not be invited later.
  fake.answers.inviteUser = () => Promise.reject(Object.assign(new Error(), { code: 10017 }));
  await service.inviteUser({ userIDList: ["ben"] });
  expect(toasts.at(-1)).toBe("not-support-multi-call");
  expect(namesOfOthers()).toEqual(["Carl"]);
});

test("whoever declines before the names are known doesn't stay in the call", async () => {
  const names = openAnswer();
  // Only the first lookup stays open, which leaves the test time to let carl decline before any
  // names arrive.
  vi.spyOn(chat, "getUserProfile").mockImplementationOnce(names.answer as never);
  const callees = { calleeIdList: ["anna", "carl"], chatGroupID: "family" };
  await fake.tell("ON_CALL_RECEIVED", { ...invitation, ...callees });
  // Until then the people are listed by their IDs alone.
  expect(state().remoteUserInfoList.map(({ userId }) => userId)).toEqual(["ben", "carl"]);

  await fake.tell("REJECT", { userID: "carl" });
  // The answer still names carl. It may fill in names but must not bring back somebody who has
  // left.
  names.resolve({ code: 0, data: profilesOf(["ben", "carl"]) });
  await settle();
  expect(namesOfOthers()).toEqual(["Ben"]);
});

test("the picture of somebody is shown among the remote views alone, as soon as there is one", async () => {
  vi.useFakeTimers();
  // The user ID equals the ID of an element elsewhere on the page, so a search by ID alone would
  // find the wrong one.
  await service.calls({ userIDList: ["source"], type: 2 });
  document.body.innerHTML = `<video id="source"></video>`;
  fake.takeAsked();
  await fake.tell("USER_VIDEO_AVAILABLE", { userID: "source", isVideoAvailable: true });
  await vi.advanceTimersByTimeAsync(400);
  // After 400 ms there is still only the foreign video element, and no view may be started in it.
  expect(fake.takeAsked()).toEqual([]);

  document.body.innerHTML = `<div class="player-container" id="source"></div>`;
  // The right container now exists and is found within another 200 ms, without a second event.
  await vi.advanceTimersByTimeAsync(200);
  expect(fake.takeAsked()).toEqual(["startRemoteView"]);
  vi.useRealTimers();
});

test("a group call that is under way can be joined", async () => {
  // The answer of join is the telling of the event itself, so the call has begun when join
  // resolves.
  fake.answers.join = () => fake.tell("ON_CALL_BEGIN", { callId: "call" });
  await service.join({ callId: "call" });
  expect(fake.takeAsked()).toEqual(["join", "openMicrophone", "setVideoQuality"]);
  // The idle store holds no media type, so joining falls back to 1, which is voice.
  expect(state()).toMatchObject({ callStatus: "connected", isGroup: true, callMediaType: 1 });
});

test("who hides the background hears of it when others see it again", async () => {
  await service.calls({ userIDList: ["ben"], type: 2 });
  await service.media.setBlurBackground(true);
  // This code has to leave the background as it is; the one below switches it off and shows a
  // toast.
  fake.cloud.emit("onError", -1001);
  expect(state().enableVirtualBackground).toBe(true);

  fake.cloud.emit("onError", -1006);
  expect(state()).toMatchObject({
    enableVirtualBackground: false,
    toastInfo: { content: "method-call-failed" },
  });
});

test("volumes reach only those who ask for them", async () => {
  await service.calls({ userIDList: ["ben"], type: 1 });
  const withoutVolume = vi.fn();
  // The store keeps two lists of the remote users. A new volume may change the first, but a
  // watcher of the one without volumes must not be called for it.
  store.watch("call", { remoteUserInfoExcludeVolumeList: withoutVolume });
  const volumeMap = [
    { userId: "anna", audioVolume: 5 },
    { userId: "ben", audioVolume: 40 },
  ];
  await fake.tell("USER_VOICE_VOLUME", { volumeMap });
  expect([state().localUserInfo.volume, state().remoteUserInfoList[0]?.volume]).toEqual([5, 40]);
  expect(withoutVolume).not.toHaveBeenCalled();
});

test("a renewed signature logs the same engine in, and a failed login can be tried again", async () => {
  // The same user with the same signature is logged in already, so the engine isn't asked again.
  await service.init(login);
  expect(fake.takeAsked()).toEqual([]);

  fake.answers.login = () => Promise.reject(new Error("no network"));
  await expect(service.init({ ...login, userSig: "newer" })).rejects.toThrow("no network");
  // Takes the failing answer away, so the fake logs in as usual again.
  delete fake.answers.login;
  await Promise.all([service.init({ ...login, userSig: "newer" }), service.init(login)]);
  // One login failed, one brought the newer signature and one went back to the first. No
  // destroyInstance among them means that the engine was kept.
  expect(fake.takeAsked()).toEqual(["login", "login", "login"]);

  await fake.tell("ON_CALL_RECEIVED", invitation);
  // Had each login added its listeners anew, one invitation would be heard several times.
  expect(heard.filter((entry) => entry === "before")).toHaveLength(1);
});

test("a log-out ends the call first, and the next user begins anew", async () => {
  await service.calls({ userIDList: ["ben"], type: 1 });
  // Unlike handleLogout, destroyed refuses while there is a call and leaves it running.
  await expect(service.destroyed()).rejects.toThrow("current status: calling");
  fake.takeAsked();

  // Both start together on purpose: the new login has to wait until the old user's call is hung up
  // and the engine is destroyed.
  await Promise.all([service.handleLogout(), service.init({ ...login, userID: "dora" })]);
  expect(fake.takeAsked()).toEqual(["hangup", "destroyInstance", "login"]);
  expect(state()).toMatchObject({ callStatus: "idle", localUserInfo: { userId: "dora" } });
});
