import { expect, type Locator, type Page } from "@playwright/test";

export interface Place {
  readonly x: number;
  readonly y: number;
}

/** From the first press of two to the second. */
const QUICK_MS = 150;
/** What has come to the place of the last press takes another one by then, whatever it does. */
export const NEW_PRESS_MS = 1500;

export async function middleOf(target: Locator): Promise<Place> {
  // Presses nothing, and waits until the target stands still.
  await target.click({ trial: true });
  const { x, y, width, height } = (await target.boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}

/**
 * With a mouse or a finger, whatever stands there. The browser is told when, as `Date.now()` does, because on a busy machine
 * the pauses get longer.
 */
export async function pressPlace(
  page: Page,
  place: Place,
  time = Date.now(),
  clickCount = 1,
): Promise<void> {
  const hasTouch = await page.evaluate(() => navigator.maxTouchPoints > 0);
  const input = await page.context().newCDPSession(page);
  const timestamp = time / 1000;
  if (hasTouch) {
    const touch = { touchPoints: [], timestamp };
    await input.send("Input.dispatchTouchEvent", {
      ...touch,
      type: "touchStart",
      touchPoints: [place],
    });
    await input.send("Input.dispatchTouchEvent", { ...touch, type: "touchEnd" });
  } else {
    const mouse = { ...place, button: "left", clickCount, timestamp } as const;
    await input.send("Input.dispatchMouseEvent", { ...mouse, type: "mousePressed" });
    await input.send("Input.dispatchMouseEvent", { ...mouse, type: "mouseReleased" });
  }
}

/** In the same place, with the same pause before each press but the first. */
export async function pressSeveralTimes(
  page: Page,
  place: Place,
  count: number,
  pauseMs: number,
): Promise<void> {
  const firstAt = Date.now();
  for (let index = 0; index < count; index += 1) {
    await pressPlace(page, place, firstAt + index * pauseMs, index + 1);
    await page.waitForTimeout(pauseMs);
  }
}

/** As hands do it that mean one press: the second lands in the same place, whatever is there by then. */
export async function pressTwice(target: Locator): Promise<void> {
  await pressSeveralTimes(target.page(), await middleOf(target), 2, QUICK_MS);
}

/** Holds a finger on a message until its menu is there. */
export async function pressLong(target: Locator): Promise<void> {
  const page = target.page();
  const touches = await page.context().newCDPSession(page);
  const touchPoints = [await middleOf(target)];
  await touches.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints });
  await expect(page.getByRole("menu")).toBeVisible();
  await touches.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
}
