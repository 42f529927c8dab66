// @vitest-environment happy-dom
import { type App, nextTick } from "vue";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { CallService } from "../../service/call-service.ts";
import { changeLocalUser, changeRemoteUser, writeRemoteUsers } from "../../service/participants.ts";
import { CallViewConfig } from "../../service/view-config.ts";
import { CallStore } from "../../store/call-store.ts";
import { createUserInfo } from "../../store/call-user-info.ts";
import { openCallView } from "../../testing/call-view.ts";
import { FakeCallEngine } from "../../testing/fake-call-engine.ts";
import SingleCall from "./SingleCall.vue";

const store = CallStore.getInstance();

let app: App;

beforeEach(async () => {
  // The service gets a fake engine, but nobody logs in: these tests work through the store and the
  // participants alone.
  CallService.getInstance(async () => new FakeCallEngine().engine);
  store.reset("call", [], true);
  store.updateStore({ callMediaType: 2, callRole: "caller", callStatus: "calling" });
  writeRemoteUsers([createUserInfo("ben")]);
  app = openCallView(SingleCall);
});
afterEach(() => {
  app.unmount();
  document.body.replaceChildren();
  vi.useRealTimers();
});

/**
 * Throws when nothing matches, so a helper or a test can't go on with a missing element.
 */
function find(selector: string): HTMLElement {
  const element = document.querySelector<HTMLElement>(selector);
  if (!element) throw new Error(`Nothing matches ${selector}.`);
  return element;
}

async function connect(): Promise<void> {
  store.update("call", "callStatus", "connected");
  await nextTick();
}

/** The ID of the view that is large. */
function findBigView(): string {
  return find(".tk-toggle-window-item--big > *").id;
}

test("the other's picture is large once the call is connected, until the user presses the own one", async () => {
  expect(findBigView()).toBe("localVideo");
  // While it rings, there is no picture of the other side to show, so the small window is hidden
  // but keeps its place.
  expect(find(".tk-toggle-window-item--small").style.visibility).toBe("hidden");

  await connect();
  expect(findBigView()).toBe("ben");
  expect(find(".tk-toggle-window-item--small").style.visibility).toBe("");

  find(".tk-toggle-window-item--small").click();
  await nextTick();
  expect(findBigView()).toBe("localVideo");

  // A new volume replaces the list of users several times in a call. This must not undo the user's
  // choice.
  store.update("call", "remoteUserInfoList", [{ ...createUserInfo("ben"), volume: 20 }]);
  await nextTick();
  expect(findBigView()).toBe("localVideo");

  // When the other side's camera goes on, that picture becomes large again, even after the user
  // has chosen the own one.
  changeRemoteUser("ben", { isVideoAvailable: true });
  await nextTick();
  expect(findBigView()).toBe("ben");
});

test("what is drawn into a view stays there while cameras go off and on and the call is minimised", async () => {
  await connect();
  const pictures = ["localVideo", "ben"].map((id) =>
    find(`[id="${id}"]`).appendChild(document.createElement("video")),
  );
  // The changes build on each other, so their order matters: the camera goes off while the call is
  // minimised.
  const changes = [
    () => changeLocalUser({ isVideoAvailable: true }),
    () => changeRemoteUser("ben", { isVideoAvailable: true, displayUserInfo: "Ben" }),
    () => store.update("call", "isMinimized", true),
    () => changeRemoteUser("ben", { isVideoAvailable: false }),
    () => store.update("call", "isMinimized", false),
    () => store.update("call", "callMediaType", 1),
  ];
  for (const change of changes) {
    change();
    await nextTick();
    expect(pictures.map((picture) => picture.parentElement?.id)).toEqual(["localVideo", "ben"]);
    // The parent alone proves too little: a view that was taken off the page would still be the
    // parent of its picture.
    expect(pictures.every((picture) => picture.isConnected)).toBe(true);
  }
});

test("a tip that names a time goes by itself, any other stays", async () => {
  vi.useFakeTimers();
  const readTip = () => find("[role=status]").textContent;
  store.update("call", "callTips", "caller calling message");
  // A tip given as a plain string has no duration, so a minute changes nothing.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(readTip()).toBe("Waiting for an answer…");

  store.update("call", "callTips", { text: "answered", duration: 2000 });
  await vi.advanceTimersByTimeAsync(1999);
  expect(readTip()).toBe("Connected");
  await vi.advanceTimersByTimeAsync(1);
  // Only the text goes. The status element stays, or `find` would throw.
  expect(readTip()).toBe("");
});

test("a background that can't be loaded gives way to the dimmed avatar", async () => {
  await connect();
  CallViewConfig.getInstance().setRemoteViewBackgroundImage("ben", "/broken.png");
  await nextTick();
  const card = find('[id="ben"] .tk-overlay');
  // There is no dimming as long as the image that was set is expected to load.
  expect(card.querySelector(".tk-overlay_mask")).toBeNull();

  // The failure is sent by hand, so the test doesn't depend on a real request.
  card.querySelector("img")?.dispatchEvent(new Event("error"));
  await nextTick();
  expect(card.querySelector(".tk-overlay_mask")).not.toBeNull();
});
