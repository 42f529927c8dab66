/** Smaller corrections of the clock hold up nothing that anybody would notice. */
const SMALLEST_CORRECTION_MS = 5_000;

/** How far the time since the start of the page is ahead of the device's clock. Grows when that is put back. */
let lead = findLead();
let putBackMs = 0;

/**
 * Local time to measure by: it goes on when somebody puts the device's clock back. Unlike the time since the start
 * of the page it also counts while the device sleeps.
 */
export function getSteadyTime(): number {
  const change = findLead() - lead;
  if (Math.abs(change) >= SMALLEST_CORRECTION_MS) {
    lead += change;
    putBackMs += Math.max(change, 0);
  }
  return Date.now() + putBackMs;
}

/** Always the same on hosts that only have the one clock. */
function findLead(): number {
  return globalThis.performance ? performance.now() - Date.now() : 0;
}
