// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ReportLogger } from "./report-logger.ts";

const esConfig = { url: "https://statistics.example/calls", table: "calls" };
const vrkConfig = { endpoint: "https://logs.example", topicId: "7" };

let fetched: ReturnType<typeof vi.fn>;

beforeEach(() => {
  // This start is 2027-01-15T08:00:00.000Z, so the times expected below can be worked out from how
  // far each test moves the clock.
  vi.useFakeTimers({ now: 1_800_000_000_000 });
  vi.spyOn(console, "debug").mockReturnValue();
  // Each call gets a new response, because the body of a response can be read only once.
  fetched = vi.fn(async () => new Response("{}"));
  vi.stubGlobal("fetch", fetched);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function createLogger(addresses: ConstructorParameters<typeof ReportLogger>[0]): ReportLogger {
  const logger = new ReportLogger(addresses);
  // These fields end up in every report of the logger; `context` is there to be joined with the
  // one a report brings itself.
  logger.updateGetReportData(() => ({ sdkappid: 7, time: Date.now(), context: { page: 1 } }));
  return logger;
}

/**
 * Works only after requests that carry a JSON body, so not after one that fetches the blacklist.
 */
function sentBodies(): unknown[] {
  return fetched.mock.calls.map(([, request]) => JSON.parse(request.body));
}

test("reports go out five at once, or after a second without another", async () => {
  const logger = createLogger({ esConfig });
  for (const name of ["a", "b", "c", "d"]) {
    logger.info(name);
    logger.debug("below the level");
    // Each pause is shorter than the second that ends a batch, and each new report starts that
    // second again. The debug messages are dropped before they reach a batch, or the fifth report
    // would come too early.
    await vi.advanceTimersByTimeAsync(200);
  }
  expect(fetched).not.toHaveBeenCalled();
  logger.info("e");
  // Moving the clock by nothing still lets pending promises run, and a post awaits its permit
  // before it calls `fetch`.
  await vi.advanceTimersByTimeAsync(0);
  expect(fetched).toHaveBeenCalledOnce();

  // Made 800 ms after the start, which is the time it carries even though it is sent a second
  // later.
  logger.warn("f", { text: { error: new Error("no camera") }, context: { call: 2 } });
  await vi.advanceTimersByTimeAsync(1_000);
  // Arrays have to agree in length here, so the empty object stands for the fifth report and a
  // sixth would fail the test.
  expect(sentBodies()).toMatchObject([
    { report: [{ method: "a" }, { method: "b" }, { method: "c" }, { method: "d" }, {}] },
    {
      table: "calls",
      report: [
        {
          level: "2",
          sdkappid: 7,
          time: "2027-01-15T08:00:00.800Z",
          context: '{"page":1,"call":2}',
          text: expect.stringContaining("Error.message: no camera"),
        },
      ],
    },
  ]);
});

test("a log service gets texts of a bounded length", async () => {
  createLogger({ vrkConfig }).error("long", { text: "x".repeat(200_000) });
  await vi.advanceTimersByTimeAsync(1_000);

  expect(fetched).toHaveBeenCalledWith(
    "https://logs.example/tracklog?topic_id=7",
    expect.anything(),
  );
  const [{ logs }] = sentBodies() as [{ logs: [{ contents: Record<string, string> }] }];
  // The numbers 3 and 7 arrive as texts, since this format turns each content into a string.
  expect(logs[0].contents).toMatchObject({ level: "3", sdkappid: "7" });
  expect(logs[0].contents.text).toHaveLength(102_400);
});

test("a service that takes nothing is asked four times, and two at once at the most", async () => {
  fetched.mockImplementation(async () => new Response("", { status: 500 }));
  createLogger({ esConfig }).info("lost");
  // The batch goes out after one second, and three retries follow with a second between them, so
  // ten seconds cover all four.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(fetched).toHaveBeenCalledTimes(4);

  const waiting: (() => void)[] = [];
  fetched.mockClear();
  fetched.mockImplementation(
    () => new Promise((resolve) => waiting.push(() => resolve(new Response("")))),
  );
  const logger = createLogger({ esConfig });
  // Fifteen reports fill three batches. Two of them take both permits, and the third waits until
  // an answer gives one back.
  for (let count = 0; count < 15; count++) logger.info("busy");
  await vi.advanceTimersByTimeAsync(0);
  expect(fetched).toHaveBeenCalledTimes(2);
  waiting[0]();
  await vi.advanceTimersByTimeAsync(0);
  expect(fetched).toHaveBeenCalledTimes(3);
  // The permits belong to the posting module and outlive this test, so the open requests must be
  // answered or later tests would find none left.
  for (const answer of waiting) answer();
});

test("nothing is sent without an address, and nothing for applications on the list", async () => {
  createLogger({}).error("nobody listens");
  await vi.advanceTimersByTimeAsync(2_000);
  expect(fetched).not.toHaveBeenCalled();

  fetched.mockImplementation(async () => new Response('{"blackList":"6,7"}'));
  const logger = createLogger({ esConfig, blacklistUrl: "https://statistics.example/list" });
  // The list has to arrive before the report is made, because until then the logger knows of no
  // unwanted application.
  await vi.advanceTimersByTimeAsync(0);
  logger.error("unwanted");
  await vi.advanceTimersByTimeAsync(2_000);
  // The single request is the one for the list.
  expect(fetched).toHaveBeenCalledOnce();
});

test("a page that is hidden says so at once", () => {
  const sendBeacon = vi.fn();
  vi.stubGlobal("navigator", Object.assign(navigator, { sendBeacon }));
  // `visibilityState` has only a getter, so the getter itself is replaced.
  vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
  createLogger({ esConfig });
  document.dispatchEvent(new Event("visibilitychange"));

  // No clock is moved before this check, so the beacon must have gone out while the event was
  // handled.
  expect(sendBeacon).toHaveBeenCalledWith(esConfig.url, expect.any(Blob));
});
