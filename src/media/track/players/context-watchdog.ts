/*
 * Compares the audio context's clock with its reading at the last check, every two seconds and
 * whenever the page becomes visible. A context that claims to run while its clock stands is
 * suspended.
 */
import { TIMER_TYPE } from "../../base/enums.ts";
import { loggerManager } from "../../base/reports/logger.ts";
import { TaskTimer } from "../../base/task-timer.ts";
import { getAudioContext } from "../audio/audio-context.ts";

const CHECK_INTERVAL_MS = 2000;
const SHORTEST_INTERVAL_MS = 500;

let isWatching = false;
let lastCheckTime = 0;
/**
 * No clock shows -1, so the first check can't take a fresh context for a standing one.
 */
let lastContextTime = -1;

/** On iOS the audio context may stand still and say that it runs; suspended, it is resumed for real. */
export function watchForFakeRunning(): void {
  if (isWatching) return;

  isWatching = true;
  TaskTimer.run(TIMER_TYPE.INTERVAL, checkContext, { delay: CHECK_INTERVAL_MS });
  document.addEventListener("visibilitychange", () => {
    if (!document.hidden) void checkContext();
  });
}

async function checkContext(): Promise<void> {
  const context = getAudioContext();
  // Two checks in quick succession could read the same clock value from a healthy context.
  if (!context || performance.now() - lastCheckTime < SHORTEST_INTERVAL_MS) return;

  const isStanding = context.state === "running" && context.currentTime === lastContextTime;
  // Stored on healthy checks too, as the next comparison needs it.
  lastContextTime = context.currentTime;
  lastCheckTime = performance.now();
  if (!isStanding) return;

  loggerManager.warn("context is fake running, auto resume");
  try {
    await context.suspend();
  } catch (error) {
    loggerManager.warn("context suspend failed: ", error);
  }
}
