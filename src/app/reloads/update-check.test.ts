// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

const fetch = vi.fn<typeof globalThis.fetch>();
const reload = vi.fn();
/**
 * Both modules are imported anew for every test, because isInstalled, isChecking and isPending
 * live in them and would carry over.
 */
let updates: typeof import("./update-check.ts");
let reloads: typeof import("./reload-when-free.ts");

beforeEach(async () => {
  vi.useFakeTimers();
  vi.resetModules();
  vi.stubGlobal("fetch", fetch);
  vi.spyOn(location, "reload").mockImplementation(reload);
  vi.spyOn(console, "info").mockReturnValue();
  publish({ buildId: "newer" });
  updates = await import("./update-check.ts");
  reloads = await import("./reload-when-free.ts");
});

afterEach(() => {
  fetch.mockReset();
  reload.mockReset();
  document.body.replaceChildren();
  vi.useRealTimers();
});

/**
 * Every call gets a Response of its own, since a body can be read only once. The same answer also
 * serves the later question whether the page itself can be reached.
 */
function publish(record: unknown, status = 200): void {
  fetch.mockImplementation(async () => new Response(JSON.stringify(record), { status }));
}

test("a new build is announced and loaded once, however many events ask", async () => {
  updates.installUpdateCheck();
  updates.installUpdateCheck();
  // All three come before the first answer: "focus" sets isChecking, and the other two return at
  // once.
  for (const event of ["focus", "pageshow", "online"]) window.dispatchEvent(new Event(event));
  // One millisecond short of the 1200 ms that the toast stands before the page is asked for, so
  // version.json is the only request so far.
  await vi.advanceTimersByTimeAsync(1199);
  expect(fetch).toHaveBeenCalledOnce();
  expect(fetch.mock.lastCall).toEqual([
    expect.stringMatching(/^version\.json\?t=\d+$/),
    expect.objectContaining({ cache: "no-store" }),
  ]);
  expect(document.body.textContent).toBe("发现新版本，正在更新...");
  expect(reload).not.toHaveBeenCalled();
  // This passes the startup check at 5 s and the interval checks from 60 s on. They ask nothing,
  // as a reload is pending, and that one waits for a press or a busy user before it would try
  // again.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(reload).toHaveBeenCalledOnce();
  const addresses = fetch.mock.calls.map(([address]) => String(address));
  expect(addresses.filter((address) => address.startsWith("version.json"))).toHaveLength(1);
});

test("a page that is about to reload waits for the line", async () => {
  await updates.checkForUpdate("focus");
  // The new build is already known here; what fails from now on is the request that looks whether
  // the page is served. The loop then starts over, with 1200 ms between two looks.
  fetch.mockRejectedValue(new TypeError("Failed to fetch"));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(reload).not.toHaveBeenCalled();

  publish({ buildId: "newer" });
  // The next look is at most one wait of 1200 ms away, so two waits are enough.
  await vi.advanceTimersByTimeAsync(2400);
  expect(reload).toHaveBeenCalledOnce();
});

test("a missing part of the page is a reason to look, and the next page gets back what this one leaves", async () => {
  const keptView = await import("#common");
  keptView.keepThroughReloads("language", () => "en");
  const stop = keptView.keepThroughReloads("form", () => ({ name: "lin" }));
  // What stop has withdrawn is not written at pagehide, so the next page finds nothing under
  // "form".
  stop();
  updates.installUpdateCheck();
  window.dispatchEvent(new Event("vite:preloadError"));
  await vi.advanceTimersByTimeAsync(1200);
  expect(reload).toHaveBeenCalledOnce();
  window.dispatchEvent(new Event("pagehide"));

  // A fresh copy of the module plays the next page: it shares the browser's storage with the first
  // one, but no variables. The second "language" is undefined because taking a value also removes
  // it.
  vi.resetModules();
  const { takeKept } = await import("#common");
  expect(["language", "form", "language"].map(takeKept)).toEqual(["en", undefined, undefined]);
});

// In the first case the build is the one that runs. In the others fetchBuildID answers undefined:
// for a field that is absent, for the number 7, which is no string, and for a status that is not
// ok.
test.each([
  ["the running build", { buildId: "development" }, 200],
  ["a record without a build", { version: "2" }, 200],
  ["no text", { buildId: 7 }, 200],
  ["a missing record", { buildId: "newer" }, 404],
])("%s changes nothing", async (_, record, status) => {
  publish(record, status);
  await updates.checkForUpdate("focus");
  await vi.advanceTimersByTimeAsync(5000);
  expect(reload).not.toHaveBeenCalled();
});

test("a busy user is left alone until they are done", async () => {
  let isCalling = false;
  reloads.postponeReloadsWhile(() => isCalling);
  // The call begins while version.json is on its way, so the look at the user after the answer has
  // to catch it. The second check returns before it fetches, which leaves one request.
  fetch.mockImplementationOnce(async () => {
    isCalling = true;
    return Response.json({ buildId: "newer" });
  });
  await updates.checkForUpdate("focus");
  await updates.checkForUpdate("focus");
  await vi.advanceTimersByTimeAsync(5000);
  expect(fetch).toHaveBeenCalledOnce();
  expect(reload).not.toHaveBeenCalled();

  isCalling = false;
  await updates.checkForUpdate("focus");
  // The toast is already up when this call begins. After its 1200 ms the loop finds the user busy,
  // goes back to its start and hides the toast.
  isCalling = true;
  await vi.advanceTimersByTimeAsync(5000);
  expect(document.body.textContent).toBe("");
  expect(reload).not.toHaveBeenCalled();

  isCalling = false;
  // Up to 1200 ms until the loop notices that the call is over, and 1200 ms more for the toast.
  await vi.advanceTimersByTimeAsync(2400);
  expect(reload).toHaveBeenCalledOnce();
});

test("whoever begins something while the service is asked, or before the new page answers, goes on in this one", async () => {
  const stop = vi.fn();
  vi.stubGlobal("stop", stop);
  let isCalling = false;
  reloads.postponeReloadsWhile(() => isCalling);
  await updates.checkForUpdate("focus");
  // The version check is done, so this single answer goes to the question whether the page is
  // served. The user must be looked at again after it.
  fetch.mockImplementationOnce(async () => {
    isCalling = true;
    return new Response();
  });
  await vi.advanceTimersByTimeAsync(5000);
  expect(reload).not.toHaveBeenCalled();

  isCalling = false;
  await vi.advanceTimersByTimeAsync(2400);
  expect(reload).toHaveBeenCalledOnce();
  isCalling = true;
  // While the new page loads, the user is looked at every 100 ms. The first look that finds a call
  // stops the loading and ends the watch, so stop runs once.
  await vi.advanceTimersByTimeAsync(100);
  expect(stop).toHaveBeenCalledOnce();

  isCalling = false;
  await vi.advanceTimersByTimeAsync(2400);
  expect(reload).toHaveBeenCalledTimes(2);
  stop.mockClear();
  // A press stops the loading at once, without waiting for the next look. Modules of earlier tests
  // may still listen at this window, so the number of calls isn't fixed.
  window.dispatchEvent(new Event("pointerdown"));
  expect(stop).toHaveBeenCalled();
});
