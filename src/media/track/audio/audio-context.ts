import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import { AudioKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import { loggerManager } from "../../base/reports/logger.ts";

const SAMPLE_RATE = 48_000;
const CREATION_RETRY_MS = 1000;
/** A context that stays suspended for this long no longer gives sound to publish. */
const LONG_SUSPENSION_MS = 1500;
const RESUME_INTERVAL_MS = 1000;
/** Sound that ends is often followed by other sound, such as that of another microphone. */
const SLEEP_DELAY_MS = 5000;

const SUSPENSION_BOUNDS_MS = [0, 500, 1000, 1500, 2000, 3000, 4000, 5000, 10_000, 30_000];
const LONGEST_COUNTED_SUSPENSION_MS = 60_000;

type Timer = ReturnType<typeof setTimeout>;

let audioContext: AudioContext | undefined;
let longSuspensionTimer: Timer | undefined;
let isLongSuspended = false;
let suspendedSince: number | undefined;
let lastResumeTime = -Infinity;
let deferredResume: Timer | undefined;

/** Those through whom sound passes. Without any the context sleeps, since a running one takes battery. */
const users = new Set<object>();
let sleepTimer: Timer | undefined;
/** Suspended on purpose, and not by the browser. */
let isAsleep = false;

/** The page's one context. It is absent only where there is no sound at all, or as long as its creation fails. */
export function getAudioContext(): AudioContext | undefined {
  return audioContext;
}

/** The context for those who build nodes on it. */
export function requireAudioContext(): AudioContext {
  if (!audioContext) throw new Error("the page has no audio context");
  return audioContext;
}

/** Whether what goes through the context is silent, and has been for a while. */
export function isAudioContextLongSuspended(): boolean {
  return isLongSuspended;
}

/** Wakes the context. Whoever uses it says so before the sound begins. */
export function beginAudioUse(user: object): void {
  users.add(user);
  if (!isAsleep) return;

  isAsleep = false;
  handleAudioContextStateChange();
}

export function endAudioUse(user: object): void {
  if (users.delete(user)) sleepSoon();
}

export function initAudioContext(): void {
  if (audioContext) return;

  const ContextClass = findContextClass();
  try {
    if (!ContextClass) throw new Error("the page offers none");
    const context = new ContextClass({ sampleRate: SAMPLE_RATE });
    context.addEventListener("statechange", () => {
      const visibility =
        context.state === "running" ? "" : ` visibilityState: ${document.visibilityState}`;
      loggerManager.info(`context state: ${context.state}${visibility}`);
      handleAudioContextStateChange();
    });
    audioContext = context;
    // Until the user touches the page, it may not begin.
    isLongSuspended = context.state === "suspended";
  } catch (error) {
    loggerManager.error("initAudioContext failed: ", error, typeof ContextClass);
    setTimeout(initAudioContext, CREATION_RETRY_MS);
  }
}

/** Browsers let it run only once the user has touched the page, some only if it began then: so it does, and sleeps again. */
function sleepSoon(): void {
  clearTimeout(sleepTimer);
  sleepTimer = setTimeout(() => {
    if (users.size > 0 || audioContext?.state !== "running") return;
    isAsleep = true;
    audioContext.suspend().catch((error: unknown) => loggerManager.warn("no sleep: ", error));
  }, SLEEP_DELAY_MS);
}

/** Browsers suspend the context until the user touches the page, and now and then later. */
export function handleAudioContextStateChange(): void {
  if (!audioContext || (isAsleep && audioContext.state !== "running")) return;

  if (audioContext.state === "suspended") {
    suspendedSince ??= performance.now();
    longSuspensionTimer ??= setTimeout(handleLongSuspension, LONG_SUSPENSION_MS);
    void resumeAudioContext();
    document.addEventListener("click", handleAudioContextStateChange);
  } else if (audioContext.state === "running" || audioContext.state === "closed") {
    countSuspension();
    clearTimeout(longSuspensionTimer);
    longSuspensionTimer = undefined;
    setLongSuspended(false);
    document.removeEventListener("visibilitychange", handleAudioContextStateChange);
    document.removeEventListener("click", handleAudioContextStateChange);
    isAsleep = false;
    sleepSoon();
  } else {
    void resumeAudioContext();
  }
}

/** Tries at most once a second; a call that comes sooner is made up for later. Never fails. */
export async function resumeAudioContext(): Promise<void> {
  if (!audioContext || audioContext.state === "running") return;

  clearTimeout(deferredResume);
  if (performance.now() - lastResumeTime < RESUME_INTERVAL_MS)
    deferredResume = setTimeout(resumeNow, RESUME_INTERVAL_MS);
  else await resumeNow();
}

export async function loadAudioWorkletModule(
  context: BaseAudioContext,
  address: string,
): Promise<void> {
  if (!context.audioWorklet) throw new Error("audioWorklet is not supported");

  try {
    await context.audioWorklet.addModule(address);
  } catch (error) {
    loggerManager.info(`worklet addModule catch error. ${(error as Error).message}`);
    throw error;
  }
  loggerManager.info("worklet addModule success");
}

async function resumeNow(): Promise<void> {
  lastResumeTime = performance.now();
  try {
    await audioContext?.resume();
  } catch (error) {
    loggerManager.warn("context resume failed: ", error);
    document.addEventListener("visibilitychange", handleAudioContextStateChange);
  }
}

function countSuspension(): void {
  if (suspendedSince === undefined) return;

  kvStatManager.addNumber({
    key: AudioKVKey.CONTEXT_SUSPENDED_TIME,
    value: performance.now() - suspendedSince,
    split: SUSPENSION_BOUNDS_MS,
    max: LONGEST_COUNTED_SUSPENSION_MS,
  });
  suspendedSince = undefined;
}

function handleLongSuspension(): void {
  if (audioContext?.state === "suspended") setLongSuspended(true);
}

function setLongSuspended(isSuspended: boolean): void {
  if (isSuspended === isLongSuspended) return;

  isLongSuspended = isSuspended;
  innerEmitter.emit(INNER_EVENT.AUDIO_CONTEXT_LONG_SUSPENDED, { isSuspended });
}

function findContextClass(): typeof AudioContext | undefined {
  const page = globalThis as Partial<
    Record<"AudioContext" | "webkitAudioContext" | "mozAudioContext", typeof AudioContext>
  >;
  return page.AudioContext ?? page.webkitAudioContext ?? page.mozAudioContext;
}

if (globalThis.document) {
  initAudioContext();
  document.addEventListener("click", handleAudioContextStateChange);
}
