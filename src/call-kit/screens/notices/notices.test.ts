// @vitest-environment happy-dom
import { nextTick } from "vue";
import { afterEach, expect, test, vi } from "vitest";

import { CallStatus } from "../../constants.ts";
import { CallStore } from "../../store/call-store.ts";
import { CallPermitTip } from "./call-permit-tip.ts";
import { CallToast } from "./call-toast.ts";

/**
 * Time for a toast to fade out after it has left the list. Until then its element is still on the
 * page.
 */
const FADE_MS = 500;

afterEach(() => {
  vi.useRealTimers();
});

test("toasts stand below each other, and each goes after its time", async () => {
  vi.useFakeTimers();
  const readToasts = () =>
    [...document.querySelectorAll(".toast-container")].map((toast) => toast.textContent.trim());

  CallToast.info("first");
  await vi.advanceTimersByTimeAsync(1000);
  CallToast.error("second");
  await nextTick();
  expect(readToasts()).toEqual(["first", "second"]);

  // Both toasts last the minimum of 3000 ms. At 3500 ms the first has ended and faded, while the
  // second, begun at 1000, lasts until 4000.
  await vi.advanceTimersByTimeAsync(2000 + FADE_MS);
  expect(readToasts()).toEqual(["second"]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(readToasts()).toEqual([]);

  // 100 characters at 80 ms each make 8000 ms, so after 7000 only this toast is left, and after
  // 9000 none.
  CallToast.info("long ".repeat(20));
  CallToast.info("short");
  await vi.advanceTimersByTimeAsync(7000);
  expect(readToasts()).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(2000);
  expect(readToasts()).toEqual([]);
});

test("there is one guide to the permissions, in the language in use, until it is closed or a call begins", async () => {
  const store = CallStore.getInstance();
  const findGuides = () => [...document.querySelectorAll("aside")];
  const readPicture = () => document.querySelector<HTMLImageElement>("aside > img")?.src;

  store.update("call", "language", "en");
  CallPermitTip.show();
  // The second guide replaces the first.
  CallPermitTip.show();
  expect(findGuides()).toHaveLength(1);
  const englishPicture = readPicture();

  store.update("call", "language", "zh-cn");
  await nextTick();
  expect(findGuides()[0].textContent).toContain("请允许浏览器使用摄像头和麦克风");
  expect(readPicture()).not.toBe(englishPicture);

  findGuides()[0].querySelector("button")?.click();
  // No tick is needed here, because closing removes the element at once. After a change in the
  // store, Vue has to run first.
  expect(findGuides()).toEqual([]);

  CallPermitTip.show();
  store.update("call", "callStatus", CallStatus.CALLING);
  await nextTick();
  expect(findGuides()).toEqual([]);
});
