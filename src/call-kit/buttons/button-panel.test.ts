// @vitest-environment happy-dom
import { type App, nextTick } from "vue";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { ChatInstance } from "../service/call-engine.ts";
import { CallService } from "../service/call-service.ts";
import { CallStore } from "../store/call-store.ts";
import { openCallView } from "../testing/call-view.ts";
import { FakeCallEngine, settle } from "../testing/fake-call-engine.ts";
import ButtonPanel from "./ButtonPanel.vue";

const store = CallStore.getInstance();
const fake = new FakeCallEngine();
const chat = {
  getMyProfile: async () => ({ code: 0, data: { userID: "anna", nick: "Anna", avatar: "" } }),
} as unknown as ChatInstance;

let app: App;

beforeEach(async () => {
  const service = CallService.getInstance(async () => fake.engine);
  await service.init({ userID: "anna", userSig: "signature", sdkAppID: 1, kov: chat });
  store.reset("call", [], true);
  // Emptied after init, so that what the engine was asked while starting, or by an earlier test,
  // does not count for the next one.
  fake.asked.length = 0;
  app = openCallView(ButtonPanel);
});
afterEach(() => {
  app.unmount();
  // The tests search the whole document, so an element left behind would be found by the next one.
  document.body.replaceChildren();
});

/**
 * The aria-label goes before the text, and the match is exact. A missing button throws with its
 * name, which tells more than a failed click on nothing.
 */
function findButton(name: string): HTMLButtonElement {
  const button = [...document.querySelectorAll("button")].find(
    (found) => (found.getAttribute("aria-label") ?? found.textContent) === name,
  );
  if (!button) throw new Error(`There is no button "${name}".`);
  return button;
}

/**
 * Waits for one round of rendering only. Tests that depend on the engine's answers call settle as
 * well.
 */
async function press(name: string): Promise<void> {
  findButton(name).click();
  await nextTick();
}

test("a caller can hang up before the engine has taken the call", async () => {
  store.updateStore({ callMediaType: 1, callRole: "caller", callStatus: "calling" });
  await nextTick();
  await press("Hang up");
  expect(fake.takeAsked()).toEqual(["hangup"]);
});

test("a call that rings is accepted once, however often the button is pressed", async () => {
  store.updateStore({ callMediaType: 1, callRole: "callee", callStatus: "calling" });
  await nextTick();
  // Held in a variable so that both clicks reach the same element before Vue can render anything
  // in between.
  const accept = findButton("Accept");
  accept.click();
  accept.click();
  await settle();

  expect(fake.takeAsked().filter((name) => name === "accept")).toHaveLength(1);
  // A voice call that rings offers no microphone button, so finding one shows that the panel has
  // moved on to the connected state.
  expect(findButton("Microphone on")).toBeTruthy();
});

test("the word below a button belongs to it", async () => {
  store.updateStore({ callMediaType: 1, callRole: "callee", callStatus: "calling" });
  await nextTick();
  // The click lands on the word itself and not on the button that findButton would return.
  const words = [...document.querySelectorAll<HTMLElement>(".tk-text")];
  words.find(({ textContent }) => textContent.trim() === "Decline")?.click();
  await settle();
  expect(fake.takeAsked()).toContain("reject");
});

test("another microphone is chosen from the list beside its button", async () => {
  // Name and ID are the same, so "Headset" serves both to find the entry and to check what the
  // engine is asked.
  const microphones = ["Built-in", "Headset"].map((name) => ({ deviceId: name, deviceName: name }));
  const { deviceList } = store.getData("call");
  store.updateStore({
    callMediaType: 1,
    callRole: "caller",
    callStatus: "connected",
    deviceList: { ...deviceList, microphoneList: microphones, currentMicrophone: microphones[0]! },
  });
  await nextTick();
  const trigger = findButton("Microphone off").closest(".tk-popover_trigger");
  // A mouseenter event does not bubble, so it has to be sent to the trigger itself and not to the
  // button inside it.
  trigger?.dispatchEvent(new MouseEvent("mouseenter"));
  await nextTick();
  expect(findButton("Built-in").getAttribute("aria-pressed")).toBe("true");

  await press("Headset");
  expect(fake.asked).toContainEqual([
    "switchDevice",
    { deviceType: "microphone", deviceId: "Headset" },
  ]);
  // Choosing a device also closes the list.
  expect(document.querySelector(".device-selector-container")).toBeNull();
});
