/*
 * Moves the page's audio context through touches, uses and suspensions on fake time and checks
 * when it runs. The module creates its context while it is imported, so each test stubs `document`
 * and `AudioContext` first, imports afresh, and finds the new instance in `context`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

let audio: typeof import("./audio-context.ts");
let page: EventTarget;
let context: FakeContext;

/** Like that of a browser, which runs only once the page was touched. */
class FakeContext extends EventTarget {
  state = "suspended";
  isAllowed = false;

  constructor() {
    super();
    // oxlint-disable-next-line typescript/no-this-alias
    context = this;
  }

  async resume(): Promise<void> {
    if (this.isAllowed) this.change("running");
  }

  async suspend(): Promise<void> {
    this.change("suspended");
  }

  private change(state: string): void {
    this.state = state;
    this.dispatchEvent(new Event("statechange"));
  }
}

beforeEach(async () => {
  vi.useFakeTimers();
  // The module keeps its users, timers and sleep flag in top-level variables, which the next test
  // would otherwise inherit.
  vi.resetModules();
  page = Object.assign(new EventTarget(), { visibilityState: "visible" });
  vi.stubGlobal("document", page);
  vi.stubGlobal("AudioContext", FakeContext);
  audio = await import("./audio-context.ts");
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

function touch(): void {
  context.isAllowed = true;
  page.dispatchEvent(new Event("click"));
}

test("begins with the first touch, sleeps until somebody uses it, and when nobody does any more", async () => {
  touch();
  await vi.advanceTimersByTimeAsync(0);
  expect(context.state).toBe("running");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(context.state).toBe("suspended");
  // While `isAsleep` is set and the context isn't running, the click handler returns early, so a
  // touch alone wakes nothing.
  touch();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(context.state).toBe("suspended");
  expect(audio.isAudioContextLongSuspended()).toBe(false);

  const [microphone, speaker] = [{}, {}];
  audio.beginAudioUse(microphone);
  await vi.advanceTimersByTimeAsync(0);
  expect(context.state).toBe("running");
  audio.beginAudioUse(speaker);
  audio.endAudioUse(microphone);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(context.state).toBe("running");

  audio.endAudioUse(speaker);
  await vi.advanceTimersByTimeAsync(1000);
  // Beginning again cancels no timer: the one from `endAudioUse` fires 4 seconds from here, finds
  // a user and does nothing.
  audio.beginAudioUse(microphone);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(context.state).toBe("running");
  audio.endAudioUse(microphone);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(context.state).toBe("suspended");
});

test("goes on by itself when the browser suspends it during a call", async () => {
  touch();
  audio.beginAudioUse({});
  await vi.advanceTimersByTimeAsync(10_000);
  // The last resume is 10 seconds old, past the limit of 1000 ms, so the module tries again at
  // once.
  await context.suspend();
  await vi.advanceTimersByTimeAsync(1000);
  expect(context.state).toBe("running");
});
