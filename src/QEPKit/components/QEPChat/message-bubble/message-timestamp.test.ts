// @vitest-environment happy-dom
import { createApp, h } from "vue";
import { expect, test, vi } from "vitest";

import MessageTimestamp from "./MessageTimestamp.vue";

const MINUTE_MS = 60_000;

test("an open chat's times grow older at midnight", async () => {
  // Months count from 0, so this is 14 May, ten minutes before midnight.
  vi.useFakeTimers({ now: new Date(2026, 4, 14, 23, 50) });
  // The component takes seconds, while getTime gives milliseconds.
  const time = new Date(2026, 4, 14, 16, 5).getTime() / 1000;
  const app = createApp(() => h(MessageTimestamp, { currTime: time }));
  const place = document.createElement("main");
  app.mount(place);
  expect(place.textContent).toBe("16:05");
  await vi.advanceTimersByTimeAsync(9 * MINUTE_MS);
  expect(place.textContent).toBe("16:05");
  // Eleven minutes in all: it is now 00:01 of the next day.
  await vi.advanceTimersByTimeAsync(2 * MINUTE_MS);
  expect(place.textContent).toBe("昨天 16:05");

  app.unmount();
  // A timer left behind would go on running after the component is gone.
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});
