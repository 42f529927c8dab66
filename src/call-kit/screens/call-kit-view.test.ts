// @vitest-environment happy-dom
import { type App, createApp, nextTick } from "vue";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { CALL_VIEW_ID, CallMediaType, LOCAL_VIDEO } from "../constants.ts";
import type { ChatInstance } from "../service/call-engine.ts";
import { CallService } from "../service/call-service.ts";
import type { CallState } from "../store/call-state.ts";
import { CallStore } from "../store/call-store.ts";
import { createUserInfo } from "../store/call-user-info.ts";
import { FakeCallEngine, settle } from "../testing/fake-call-engine.ts";
import CallKit from "./CallKit.vue";

/**
 * `vi.mock` is moved above the imports, so the object that its factory reads must be hoisted too.
 * Tests switch between desktop and phone by writing to it.
 */
const device = vi.hoisted(() => ({ isPC: true }));
vi.mock(import("#common"), async (load) => {
  const common = await load();
  // The getter is read anew at each use of `isPC`, so a test can change the device after the
  // modules are loaded. What a module computes from it while loading, such as `isMAC`, keeps its
  // first value. The spread makes a plain copy, as the exports of a module can't be redefined.
  return Object.defineProperty({ ...common }, "isPC", { get: () => device.isPC });
});

const { AUDIO, VIDEO } = CallMediaType;
const store = CallStore.getInstance();
const fake = new FakeCallEngine();
/**
 * Only the profile can be asked for. The cast hides this from the type checker, and a call of any
 * other method would throw.
 */
const chat = {
  getMyProfile: async () => ({ code: 0, data: { userID: "anna", nick: "Anna", avatar: "" } }),
} as unknown as ChatInstance;

let service: CallService;
let app: App | undefined;

beforeEach(async () => {
  service = CallService.getInstance(async () => fake.engine);
  await service.init({ userID: "anna", userSig: "signature", sdkAppID: 1, kov: chat });
  // The store is one for all tests, so each of them has to start from a reset one.
  store.reset("call", [], true);
  // What earlier steps asked of the engine doesn't count for the test.
  fake.asked.length = 0;
  device.isPC = true;
});
afterEach(() => {
  app?.unmount();
  app = undefined;
  document.body.replaceChildren();
});

function openPage(): void {
  app = createApp(CallKit);
  app.mount(document.body.appendChild(document.createElement("main")));
}

/**
 * Writes the state straight into the store, without any event of the engine. Unless `call` says
 * otherwise, it is a call that this user makes and that still rings at ben's. `call` is spread
 * last and so overrides each default.
 */
async function beginCall(call: Partial<CallState>): Promise<void> {
  const remoteUsers = [createUserInfo("ben")];
  store.updateStore({
    remoteUserInfoList: remoteUsers,
    remoteUserInfoExcludeVolumeList: remoteUsers,
    callRole: "caller",
    callStatus: "calling",
    ...call,
  });
  await nextTick();
}

async function toggleMinimize(): Promise<void> {
  service.toggleMinimize();
  await nextTick();
}

function callView(): HTMLElement | null {
  return document.getElementById(CALL_VIEW_ID);
}

/**
 * Searches by the name that screen readers tell, so a button that loses its label counts as
 * missing. `place` narrows the search to one part of the page.
 */
function findButton(name: string, place = "body"): HTMLButtonElement | null {
  return document.querySelector(`${place} button[aria-label="${name}"]`);
}

test.each([
  ["whoever writes goes on", "textarea", false],
  ["the call view has the focus until the call ends", "button", true],
])("when a call comes in, %s", async (_, elementName, takesFocus) => {
  openPage();
  const element = document.body.appendChild(document.createElement(elementName));
  // The element has the focus before the call comes in. A textarea must keep it, while a button
  // yields it to the call view.
  element.focus();

  await beginCall({ callRole: "callee" });
  await nextTick();
  expect(document.activeElement).toBe(takesFocus ? callView() : element);

  service.endCall();
  await settle();
  // Holds for both cases: the textarea never lost the focus, and the button gets it back when the
  // view goes.
  expect(document.activeElement).toBe(element);
});

test("who listens hears who calls and that the call is over, and stays in the call after answering", async () => {
  openPage();
  const callerUserInfo = { ...createUserInfo("ben"), displayUserInfo: "Ben" };
  await beginCall({ callRole: "callee", callMediaType: AUDIO, callerUserInfo });
  // The name of the caller comes before the kind of call. Without caller information the label is
  // the kind alone, as the next test shows.
  expect(callView()?.getAttribute("aria-label")).toBe("Ben: Voice call");

  const accept = findButton("Accept")!;
  // The focused button vanishes on answering. The browser would then drop the focus to the page,
  // so the view has to take it.
  accept.focus();
  accept.click();
  await settle();
  expect(accept.isConnected).toBe(false);
  expect(document.activeElement).toBe(callView());

  service.endCall();
  await nextTick();
  // The view itself is gone one tick after the end, so the words must stand in an element that
  // outlives it.
  expect(document.querySelector('[aria-live="polite"]')?.textContent).toContain("Call ended");
});

test("a call is in view from its first ring to its end", async () => {
  openPage();
  expect(callView()).toBeNull();

  await beginCall({ callMediaType: AUDIO });
  expect(callView()?.getAttribute("aria-label")).toBe("Voice call");

  service.endCall();
  await nextTick();
  expect(callView()).toBeNull();
});

// On phones the full view has the same classes for both kinds of call. Only the minimised one
// differs by media type.
test.each([
  [true, AUDIO, "QEPCallKit-desktop", "QEPCallKit-desktop miniMized"],
  [
    false,
    AUDIO,
    "QEPCallKit-mobile transition-animation mobile-audio",
    "QEPCallKit-mobile transition-animation miniMized-mobile-audio",
  ],
  [
    false,
    VIDEO,
    "QEPCallKit-mobile transition-animation mobile-audio",
    "QEPCallKit-mobile transition-animation miniMized-mobile-video",
  ],
])(
  "minimising moves the pictures out of the view, and back (desktop %s, media %i)",
  async (isPC, callMediaType, classes, minimizedClasses) => {
    device.isPC = isPC;
    openPage();
    await beginCall({ callMediaType, callStatus: "connected" });
    const picture = document.getElementById(LOCAL_VIDEO);
    const page = document.body.innerHTML;
    // `contains(null)` is false, so a missing picture fails here already and can't pass for one
    // that was moved out below.
    expect([callView()?.className, callView()?.contains(picture)]).toEqual([classes, true]);

    await toggleMinimize();
    expect([callView()?.className, callView()?.contains(picture)]).toEqual([
      minimizedClasses,
      false,
    ]);
    // Compares the element itself, not its markup: a new element with the same ID would lack what
    // the engine has drawn into the old one.
    expect(document.getElementById(LOCAL_VIDEO)).toBe(picture);

    findButton("Back to the call")?.click();
    await nextTick();
    expect(callView()?.contains(picture)).toBe(true);
    // The markup of the whole page is compared, so nothing of the small window may stay behind
    // anywhere.
    expect(document.body.innerHTML).toBe(page);
  },
);

// A callee who hasn't answered yet rejects the call. In the other cases the same press hangs up.
test.each([
  ["callee", "calling", "Decline", "reject"],
  ["caller", "calling", "Hang up", "hangup"],
  ["callee", "connected", "Hang up", "hangup"],
] as const)(
  "a minimised call ends with one press (%s, %s)",
  async (callRole, callStatus, name, operation) => {
    openPage();
    await beginCall({ callMediaType: AUDIO, callRole, callStatus, isMinimized: true });
    findButton(name, ".float-control-panel")?.click();
    await settle();

    // Only the last request counts, since others may come before it.
    expect(fake.takeAsked().at(-1)).toBe(operation);
    expect(document.querySelector(".float-control-panel")).toBeNull();
    // Otherwise the next call would begin minimised.
    expect(store.getData("call", "isMinimized")).toBe(false);
  },
);

test("every notice is shown, also one from before and one that comes twice", async () => {
  const timeout = { content: { key: "timeout", options: { userList: "Ben" } } } as const;
  store.update("call", "toastInfo", timeout);
  openPage();
  // The same object is written again and is cleared before the next tick. Whoever compared values
  // or looked only once per tick would miss it, and the count would be 1 instead of 2.
  store.update("call", "toastInfo", timeout);
  store.update("call", "toastInfo", {});
  await nextTick();

  expect(document.body.textContent?.match(/No answer from Ben/g)).toHaveLength(2);
});

// A quality of 1 gives no sign and 6 gives one. With 6 on both sides only the user's own sign is
// left.
test.each([
  ["the other's", 1, 6, ["The other side's network is poor"]],
  ["this user's own", 6, 6, ["Your network is poor"]],
])("a group call names %s lost network alone", async (_, own, others, names) => {
  openPage();
  const localUserInfoExcludeVolume = createUserInfo("anna");
  const group = { isGroup: true, groupID: "family", localUserInfoExcludeVolume };
  await beginCall({ ...group, callStatus: "connected" });
  store.update("call", "NetWorkStatus", [
    { userId: "anna", quality: own },
    { userId: "ben", quality: others },
  ]);
  await nextTick();

  const signs = [...document.querySelectorAll('[role="img"][aria-label*="network"]')];
  // All signs of the page are collected, so a second one would fail the test as well.
  expect(signs.map((sign) => sign.getAttribute("aria-label"))).toEqual(names);
});

test.each([
  [true, "caller", "connected", {}, false],
  [false, "caller", "calling", {}, true],
  [false, "callee", "calling", {}, false],
  [false, "callee", "connected", {}, true],
  [false, "caller", "connected", { inviteUser: { show: false } }, false],
] as const)(
  "the top of a group call invites people on phones (desktop %s, %s, %s, %o: %s)",
  async (isPC, callRole, callStatus, button, isOffered) => {
    device.isPC = isPC;
    openPage();
    // The button settings are replaced, and the rest of the configuration is kept.
    const customUIConfig = { ...store.getData("call", "customUIConfig"), button };
    const group = { isGroup: true, groupID: "family" };
    await beginCall({ ...group, callRole, callStatus, customUIConfig });

    expect(findButton("Add people", ".top-bar-container") !== null).toBe(isOffered);
  },
);
