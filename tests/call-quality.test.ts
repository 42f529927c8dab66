/*
 * Lets two browsers call each other and checks what the client tells about the quality of the
 * call. The first tests disturb the media at the service and poll the ratings that `call` stores
 * on each page. The last one takes the place of the report service with a small HTTP server,
 * collects what the pages send, and then lets calls run without it.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { gunzipSync } from "node:zlib";

import type { KeyPointReport } from "../src/media/quality/call-report/report-record.ts";
import type { NetworkQualityEvent } from "../src/media/quality/network-quality.ts";
import type { CallPage } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { test } from "./room-callers.ts";

/**
 * `quality` is missing until the listener set in `call` has received its first rating.
 */
declare const callPage: CallPage & { quality: NetworkQualityEvent };

const POOR = 3;

// Two browsers that film take their time on a busy machine, and a network is rated every 2 s.
test.describe.configure({ timeout: 120_000 });

async function call(people: Person[], room: string): Promise<void> {
  for (const { page } of people) {
    await page.evaluate(async (roomId) => {
      // Listens before entering, so that no rating of this call is missed; a later one replaces
      // the one before.
      callPage.client.on("network-quality", (quality) => Object.assign(callPage, { quality }));
      await callPage.enter(roomId);
      await callPage.publish();
    }, room);
  }
}

/** How the person's network is rated: what is sent, and what is received. */
async function getLevels({ page }: Person): Promise<number[]> {
  const quality = await page.evaluate(() => callPage.quality);
  return quality ? [quality.uplinkNetworkQuality, quality.downlinkNetworkQuality] : [];
}

async function expectGoodNetwork(people: Person[]): Promise<void> {
  for (const person of people) {
    const isGood = async () => {
      const levels = await getLevels(person);
      // `every` is true for an empty list, so the length is checked too. [1, 2] is good; [0, 1]
      // and [2, 3] are not.
      return levels.length > 0 && levels.every((level) => level > 0 && level < POOR);
    };
    await expect.poll(isGood, { timeout: 40_000 }).toBe(true);
  }
}

for (const { name, disturbance } of [
  { name: "packets get lost", disturbance: { lostPercent: 30 } },
  { name: "the way is long", disturbance: { roundTripMs: 300 } },
]) {
  test(`both sides of a call soon learn that ${name}, and that it is over`, async ({
    anna,
    ben,
    service,
  }) => {
    const people = [anna, ben];
    await call(people, name);
    await expectGoodNetwork(people);

    await service.post("/test/disturb-media", disturbance);
    // One bad direction is enough: [1, 4] gives 4, which reaches 3. Without a rating, `Math.max()`
    // is -Infinity and nothing counts as poor.
    const isPoor = async (person: Person) => Math.max(...(await getLevels(person))) >= POOR;
    for (const person of people) {
      await expect.poll(() => isPoor(person), { timeout: 10_000 }).toBe(true);
    }
    await service.post("/test/disturb-media", {});
    await expectGoodNetwork(people);
  });
}

test("a report of each call leaves the page, also when the page closes, and nobody misses the service that takes it", async ({
  anna,
  ben,
}) => {
  const reports: KeyPointReport[] = [];
  const reportService = createServer(async (request, response) => {
    const body = await buffer(request);
    // Other requests are answered too, but not counted.
    const isReport = request.url?.includes("cmdtype=jssdk_new_endreport&gzip=1");
    if (isReport) reports.push(JSON.parse(gunzipSync(body).toString()) as KeyPointReport);
    response.end("ok");
  });
  await new Promise<void>((resolve) => {
    // Port 0 lets the system pick a free one, which is read from `address()` afterwards.
    reportService.listen(0, resolve);
  });
  const { port } = reportService.address() as AddressInfo;
  // The page may reach this host alone, whatever the port.
  const loggerProxy = `http://files.localhost:${port}`;
  for (const { page } of [anna, ben]) {
    await page.evaluate((proxy) => {
      callPage.client.room.setProxyServer({ loggerProxy: proxy });
    }, loggerProxy);
  }
  await call([anna, ben], "studio");
  await expectGoodNetwork([anna, ben]);

  await anna.page.evaluate(() => callPage.client.exitRoom());
  // Anna's report has to be in before Ben leaves, because the loop below expects hers at index 0
  // and his at index 1.
  await expect.poll(() => reports.length).toBe(1);
  await ben.page.goto("about:blank");
  await expect.poll(() => reports.length).toBe(2);
  for (const [index, [speaker, listener]] of [
    [ben, anna],
    [anna, ben],
  ].entries()) {
    // Each report names its sender as the user and the other person as the one whose video came
    // in.
    expect(reports[index]).toMatchObject({
      msg_user_info: { str_identifier: listener.userID },
      msg_quality_statistics: [
        { msg_user_info: { str_identifier: speaker.userID }, uint32_video_width: 640 },
      ],
      str_room_name: "studio",
    });
  }

  // `close` only stops new connections; those kept alive have to be ended as well. The two calls
  // after this find no service, and an error in either would reject `evaluate` and fail the test.
  reportService.close();
  reportService.closeAllConnections();
  for (let time = 0; time < 2; time++) {
    await anna.page.evaluate(async () => {
      await callPage.enter("studio");
      await callPage.client.exitRoom();
    });
  }
});
