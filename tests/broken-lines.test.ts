import {
  button,
  expectLine,
  expectToBeFree,
  expectToHear,
  expectToSee,
  openCaller,
  openChats,
  press,
  talk,
  test,
} from "./callers.ts";
import { CuttableLine } from "./cuttable-line.ts";
import type { Person } from "./fixtures.ts";
import type { LocalService } from "./service.ts";

/*
 * For patient people: CALL_MINUTES=2 npx playwright test broken-lines
 * The first test tells how soon people hear and see each other again, and the second presses for so long.
 */
const MINUTES = Number(process.env.CALL_MINUTES ?? 0);
test.skip(MINUTES === 0, "CALL_MINUTES says how long it may take");
test.describe.configure({ timeout: (MINUTES + 8) * 60_000 });

const CUT_SECONDS = [1, 10, 25];
const MINUTE_MS = 60_000;

/** When something was heard and seen, in milliseconds since 1970. */
interface Reception {
  readonly heard: number[];
  readonly seen: number[];
}
declare const reception: Reception;

test("two who talk hear and see each other soon after a break, and a minute later", async ({
  browsers,
  ben,
  service,
}) => {
  const line = await CuttableLine.open(service.address);
  const anna = await openCaller(browsers.Anna, service, "Anna", { address: line.address });
  await openChats(service, anna, ben);
  await talk(anna, ben, "视频通话");
  await expectToTalk(anna, ben);
  await anna.page.evaluate(noteReception, ben.userID);
  await ben.page.evaluate(noteReception, anna.userID);

  for (const seconds of CUT_SECONDS) {
    line.cut();
    await service.post("/test/disturb-media", { lostPercent: 100 });
    const cutAt = Date.now();
    await ben.page.waitForTimeout(seconds * 1000);
    await service.post("/test/disturb-media", {});
    line.mend();
    const mendedAt = Date.now();
    await ben.page.waitForTimeout(MINUTE_MS);
    await expectToTalk(anna, ben);
    for (const person of [anna, ben]) {
      const times = await person.page.evaluate(describeBreak, [cutAt, mendedAt] as const);
      console.info(`After ${seconds} s without a line, ${person.nickname} ${times}`);
    }
  }
  await press(anna, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));
  await expectLine(ben, /^通话时长：/);
  await anna.page.context().close();
  line.close();
});

test("whatever four people press while their lines break, all are free afterwards", async ({
  browsers,
  service,
}, testInfo) => {
  const people: (readonly [Person, CuttableLine])[] = [];
  for (const [nickname, browser] of [
    ["Anna", browsers.Anna],
    ["Ben", browsers.Ben],
    ["Carl", browsers.Carl],
    ["Dina", browsers.Carl],
  ] as const) {
    const line = await CuttableLine.open(service.address);
    people.push([await openCaller(browser, service, nickname, { address: line.address }), line]);
  }
  await befriendAll(
    service,
    people.map(([{ userID }]) => userID),
  );

  const end = Date.now() + MINUTES * MINUTE_MS;
  const deeds: string[] = [];
  await Promise.all(
    people.map(async ([person, line]) => {
      while (Date.now() < end) {
        const deed = pick(DEEDS);
        deeds.push(`${new Date().toISOString()} ${person.nickname}: ${deed}`);
        if (deed === CUT) await breakLine(line, person);
        else await tryToPress(person, deed);
        await person.page.waitForTimeout(Math.random() * LONGEST_PAUSE_MS);
      }
    }),
  );
  await testInfo.attach("deeds", { body: deeds.join("\n") });
  console.info(
    `${deeds.length} deeds, ${deeds.filter((deed) => deed.endsWith(CUT)).length} breaks`,
  );

  for (const [person] of people) for (const end of ENDS) await tryToPress(person, end);
  await Promise.all(people.map(([person]) => expectToBeFree(person)));
  for (const [{ page }, line] of people) {
    await page.context().close();
    line.close();
  }
});

const CUT = "cut";
const ANOTHER_CHAT = "another chat";
const ENDS = ["拒绝", "挂断"];
const DEEDS = [
  ...["语音通话", "视频通话", "接听", "接听", "接听", "麦克风已开", "麦克风已关"],
  ...["摄像头已开", "摄像头已关", ...ENDS, ANOTHER_CHAT, CUT],
];
const LONGEST_PAUSE_MS = 1500;
const LONGEST_CUT_MS = 12_000;
const AT_ONCE = { timeout: 500 };

function pick<Item>(items: readonly Item[]): Item {
  return items[Math.floor(Math.random() * items.length)];
}

async function befriendAll(service: LocalService, userIDs: readonly string[]): Promise<void> {
  for (const [place, from] of userIDs.entries()) {
    for (const to of userIDs.slice(place + 1)) {
      await service.post("/test/befriend", { userIDs: [from, to] });
      await service.post("/test/send-text", { from, to, text: "在吗" });
    }
  }
}

async function breakLine(line: CuttableLine, { page }: Person): Promise<void> {
  line.cut();
  // Whoever has no network may press all the same.
  setTimeout(() => line.mend(), Math.random() * LONGEST_CUT_MS);
  await page.waitForTimeout(LONGEST_PAUSE_MS);
}

/** What isn't there can't be pressed. */
async function tryToPress(person: Person, deed: string): Promise<void> {
  const chats = person.page.getByRole("listitem").getByRole("button");
  const target =
    deed === ANOTHER_CHAT
      ? chats.nth(Math.floor(Math.random() * (await chats.count())))
      : button(person, deed).first();
  if ((await target.count()) === 0) return;
  await target
    .evaluate((element: HTMLElement) => element.click(), undefined, AT_ONCE)
    .catch(() => {});
}

async function expectToTalk(one: Person, other: Person): Promise<void> {
  await Promise.all([
    ...[expectToHear(one, other), expectToHear(other, one)],
    ...[expectToSee(one, other), expectToSee(other, one)],
  ]);
}

/** From now on, several times in a tenth of a second. */
function noteReception(userID: string): void {
  const LOUD = 0.01;
  const reception: Reception = { heard: [], seen: [] };
  Object.assign(globalThis, { reception });
  const context = new AudioContext();
  const analysers = new Map<MediaStream, AnalyserNode>();
  const samples = new Float32Array(1024);
  let frames = 0;
  const isLoud = (player: HTMLMediaElement) => {
    const { srcObject, paused, muted } = player;
    if (!(srcObject instanceof MediaStream) || paused || muted) return false;
    if (srcObject.getAudioTracks().length === 0) return false;

    let analyser = analysers.get(srcObject);
    if (!analyser) {
      analyser = new AnalyserNode(context, { fftSize: samples.length });
      context.createMediaStreamSource(srcObject).connect(analyser);
      analysers.set(srcObject, analyser);
    }
    analyser.getFloatTimeDomainData(samples);
    return samples.some((sample) => sample > LOUD);
  };
  setInterval(() => {
    if ([...watchedMedia.players].some(isLoud)) reception.heard.push(Date.now());
    const picture = document.querySelector<HTMLVideoElement>(`[id="${userID}"] video`);
    const framesNow = picture?.getVideoPlaybackQuality().totalVideoFrames ?? 0;
    if (framesNow !== frames) reception.seen.push(Date.now());
    frames = framesNow;
  }, 30);
}
declare const watchedMedia: { readonly players: ReadonlySet<HTMLMediaElement> };

function describeBreak([cutAt, mendedAt]: readonly [number, number]): string {
  const describe = (times: readonly number[]) => {
    const last = times.findLast((time) => time < mendedAt) ?? cutAt;
    const next = times.find((time) => time >= mendedAt) ?? Infinity;
    return `after ${(next - mendedAt) / 1000} s (the last time ${(last - cutAt) / 1000} s after the cut)`;
  };
  return `hears again ${describe(reception.heard)} and sees again ${describe(reception.seen)}`;
}
