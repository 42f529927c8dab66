// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

import { CallBell, checkRingtoneUrl } from "./ringtone.ts";

const played: string[] = [];
let isSounding = false;

// Both spies sit on the prototype, so they catch the player that each CallBell makes for itself.
// The list and the flag outlive a test and are cleared here.
beforeEach(() => {
  played.length = 0;
  isSounding = false;
  vi.spyOn(HTMLMediaElement.prototype, "play").mockImplementation(async function (
    this: HTMLMediaElement,
  ) {
    played.push(this.src);
    isSounding = true;
  });
  vi.spyOn(HTMLMediaElement.prototype, "pause").mockImplementation(() => {
    isSounding = false;
  });
});

// Muting counts for the callee alone: the muted caller still hears a tone, while for the muted
// callee play() returns before it touches the player.
test.each([
  ["caller", "calling", false, true],
  ["caller", "calling", true, true],
  ["callee", "calling", false, true],
  ["callee", "calling", true, false],
  ["callee", "connected", false, false],
  ["unknown", "calling", false, false],
] as const)("a %s whose call is %s, muted: %j, hears a tone: %j", async (...row) => {
  const [callRole, callStatus, isMuteBell, isHeard] = row;
  const bell = new CallBell();
  bell.setBellProperties({ callRole, callStatus, isMuteBell });
  await bell.play();
  expect(isSounding).toBe(isHeard);
  bell.destroy();
  expect(isSounding).toBe(false);
});

test("the host can choose the tone for whoever is called, and mute it while it rings", async () => {
  const bell = new CallBell();
  bell.setBellProperties({ callRole: "callee", callStatus: "calling" });
  await bell.play();
  // A new path doesn't change the tone that is playing. Only play() reads it, which unmuting calls
  // again, hence two entries in the list.
  bell.setBellProperties({ calleeBellFilePath: "https://example.org/bell.mp3" });
  bell.setBellMute(true);
  expect(isSounding).toBe(false);
  // Nothing is awaited here: play() reaches the player before its first pause, so the address is
  // already noted.
  bell.setBellMute(false);
  expect(played).toEqual([
    expect.stringMatching(/^data:audio\/mpeg;base64,SUQz/),
    "https://example.org/bell.mp3",
  ]);
});

test.each([
  [200, "audio/mpeg", true],
  [200, "audio/ogg", false],
  [404, "audio/mpeg", false],
])("an address that answers %i with %s is a tone: %j", async (status, type, isTone) => {
  vi.stubGlobal(
    "fetch",
    async () => new Response(null, { status, headers: { "Content-Type": type } }),
  );
  expect(await checkRingtoneUrl("https://example.org/bell")).toBe(isTone);
  // The stub would answer this too, with 200 and audio/mpeg in the first row, so false shows that
  // an empty address is turned down before any request.
  expect(await checkRingtoneUrl("")).toBe(false);
});
