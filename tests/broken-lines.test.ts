/*
 * Breaks people's connections during calls and checks that the calls recover or end properly. One
 * test cuts the line and the media for set times and prints how soon sound and picture return,
 * from times noted inside the pages. The other two let four people press buttons at random, each
 * on a line of their own, then hang up for all and look for calls that linger or rang despite a
 * block. All are skipped unless CALL_MINUTES is set, and the random choices come from a seed that
 * is printed.
 */
import type { Locator } from "@playwright/test";
import { seededRandom } from "#common/testing";

import {
  button,
  expectLine,
  expectToBeFree,
  expectToHear,
  expectToSee,
  openCaller,
  openChats,
  openGroupOf,
  press,
  talk,
  test,
} from "./callers.ts";
import { CuttableLine } from "./cuttable-line.ts";
import { expect, openGroup, type Person } from "./fixtures.ts";
import type { LocalService } from "./service.ts";

/*
 * For patient people: CALL_MINUTES=2 npx playwright test broken-lines
 * The first test tells how soon people hear and see each other again; the others press for so long, with CALL_SEED the
 * same as before.
 */
const MINUTES = Number(process.env.CALL_MINUTES ?? 0);
/**
 * Without CALL_SEED this is a number from 0 to 999 taken from the clock.
 */
const SEED = Number(process.env.CALL_SEED ?? Date.now() % 1000);
test.skip(MINUTES === 0, "CALL_MINUTES says how long it may take");
// With CALL_MINUTES=2 this gives 10 minutes. The first test alone needs 216 seconds for its waits:
// 36 of breaks and three times a minute after them.
test.describe.configure({ timeout: (MINUTES + 8) * 60_000 });

const CUT_SECONDS = [1, 10, 25];
const MINUTE_MS = 60_000;

type Random = () => number;

/** When something was heard and seen, in milliseconds since 1970. */
interface Reception {
  readonly heard: number[];
  readonly seen: number[];
}
/**
 * Exists in the page, where noteReception puts it; describeBreak reads it there.
 */
declare const reception: Reception;

test("two who talk hear and see each other soon after a break, and a minute later", async ({
  ben,
  distantAnna: anna,
  line,
  service,
}) => {
  await openChats(service, anna, ben);
  await talk(anna, ben, "视频通话");
  await expectToTalk(anna, ben);
  await anna.page.evaluate(noteReception, ben.userID);
  await ben.page.evaluate(noteReception, anna.userID);

  for (const seconds of CUT_SECONDS) {
    line.cut();
    await service.post("/test/disturb-media", { lostPercent: 100 });
    // Taken once both the line and the media are cut. It is compared with times noted in the
    // pages, so their clocks must agree with this one.
    const cutAt = Date.now();
    await ben.page.waitForTimeout(seconds * 1000);
    // Empty settings end the loss of media.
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
});

for (const place of ["chats between two", "a group"]) {
  test(`whatever four people press in ${place} while their lines break, all are free afterwards, and nobody rings those by whom they are blocked`, async ({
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
      // A line for each person, so a break hits nobody else. Dina shares Carl's browser but not
      // his line.
      const line = await CuttableLine.open(service.address);
      people.push([await openCaller(browser, service, nickname, { address: line.address }), line]);
    }
    const persons = people.map(([person]) => person);
    const isGroup = place === "a group";
    if (isGroup) await gatherAll(service, persons);
    else await befriendAll(service, persons);
    const [anna, ben, carl, dina] = persons;
    // The first of each pair blocks the second.
    const blocked = [
      [ben, anna],
      [dina, carl],
    ] as const;
    for (const [{ userID }, other] of blocked) {
      await service.post("/test/block", { userIDs: [userID, other.userID] });
    }

    const told: string[] = [];
    for (const { page, nickname } of persons) {
      page.on("console", (message) => {
        if (!TOLD.test(message.text())) return;
        told.push(`${new Date().toISOString()} ${nickname}: ${message.text()}`);
      });
    }
    // Gives the group other random choices than the chats between two.
    const seed = SEED + Number(isGroup);
    const end = Date.now() + MINUTES * MINUTE_MS;
    const deeds: string[] = [];
    await Promise.all(
      people.map(async ([person, line], index) => {
        // Gives everybody a sequence of their own: with seed 7 the four get 28 to 31, and seed 8
        // goes on at 32.
        const random = seededRandom(seed * people.length + index);
        while (Date.now() < end) {
          const deed = DEEDS[Math.floor(random() * DEEDS.length)];
          deeds.push(`${new Date().toISOString()} ${person.nickname}: ${deed}`);
          if (deed === CUT) await breakLine(line, person, random);
          else await tryToPress(person, deed, random);
          // Pressing a call button in a group may have opened the dialog, which would otherwise
          // stay unanswered.
          if (isGroup) await chooseSomebody(person, random);
          await person.page.waitForTimeout(random() * LONGEST_PAUSE_MS);
        }
      }),
    );
    const breaks = deeds.filter((deed) => deed.endsWith(CUT));
    const rings = told.filter((line) => line.includes("ON_CALL_RECEIVED"));
    const answers = told.filter((line) => line.includes("ON_CALL_BEGIN"));
    console.info(
      `In ${place}: ${deeds.length} deeds, ${breaks.length} breaks, ${rings.length} rings, ${answers.length} times somebody in a call (seed ${seed})`,
    );

    // Whoever is still rung declines and whoever is still in a call hangs up. The random function
    // is needed only for changing chats, so a constant will do.
    for (const person of persons) for (const end of ENDS) await tryToPress(person, end, () => 0);
    // Each line begins with an ISO time, so sorting the text puts deeds and messages in order of
    // time. Attached before the checks, it is there when they fail.
    await testInfo.attach("deeds", { body: [...deeds, ...told].toSorted().join("\n") });
    for (const [{ nickname }, { userID }] of blocked) {
      const isUnwanted = (line: string) =>
        line.includes(` ${nickname}: `) && line.includes(`"callerId":"${userID}"`);
      // Comparing with an empty list shows the unwanted rings themselves on failure.
      expect(rings.filter(isUnwanted)).toEqual([]);
    }
    await Promise.all(persons.map(expectToBeFree));
    for (const [{ page }, line] of people) {
      await page.context().close();
      line.close();
    }
  });
}

/** What tells later how something has come about. */
const TOLD = /^【CallService】|call-core|enterRoom|exitRoom/;
const CUT = "cut";
const ANOTHER_CHAT = "another chat";
const ENDS = ["拒绝", "挂断"];
/** Whoever is called mostly answers: there is little to see otherwise. */
const ANSWERS = Array.from({ length: 8 }, () => "接听");
/**
 * Entries are drawn evenly, so repeating one makes it likelier. Of these 24, 8 are answers and one
 * is a cut; a random 0.5 picks index 12, the first after the answers.
 */
const DEEDS = [
  ...["语音通话", "视频通话", "语音通话", "视频通话", ...ANSWERS, "麦克风已开", "麦克风已关"],
  ...["摄像头已开", "摄像头已关", "扬声器已开", "扬声器已关", "最小化", "返回通话"],
  ...[...ENDS, ANOTHER_CHAT, CUT],
];
const LONGEST_PAUSE_MS = 1500;
const LONGEST_CUT_MS = 12_000;
/**
 * The page may change between finding an element and clicking it, and a longer wait would hold up
 * the next deeds.
 */
const AT_ONCE = { timeout: 500 };

async function gatherAll(service: LocalService, people: readonly Person[]): Promise<void> {
  await openGroupOf(service, people);
  await Promise.all(people.slice(1).map(({ page }) => openGroup(page, "船社")));
}

async function befriendAll(service: LocalService, people: readonly Person[]): Promise<void> {
  const userIDs = people.map(({ userID }) => userID);
  // Each pair is taken once: four people make 3 + 2 + 1 = 6 pairs.
  for (const [place, from] of userIDs.entries()) {
    for (const to of userIDs.slice(place + 1)) {
      await service.post("/test/befriend", { userIDs: [from, to] });
      await service.post("/test/send-text", { from, to, text: "在吗" });
    }
  }
}

async function breakLine(line: CuttableLine, { page }: Person, random: Random): Promise<void> {
  line.cut();
  // Whoever has no network may press all the same.
  setTimeout(() => line.mend(), random() * LONGEST_CUT_MS);
  // Doesn't wait for the line to be mended, which may take up to 12 seconds, so the next deeds can
  // fall into the break.
  await page.waitForTimeout(LONGEST_PAUSE_MS);
}

/** What isn't there can't be pressed. */
async function tryToPress(person: Person, deed: string, random: Random): Promise<void> {
  const chats = person.page.getByRole("listitem").getByRole("button");
  const target =
    deed === ANOTHER_CHAT
      ? chats.nth(Math.floor(random() * (await chats.count())))
      : button(person, deed).first();
  // count() doesn't wait, so a missing button is passed over at once. This also covers an empty
  // list of chats.
  if ((await target.count()) === 0) return;
  // Clicking from inside the page skips Playwright's checks, so covered or moving buttons are
  // pressed as well. An element that vanishes meanwhile is no failure.
  await target
    .evaluate((element: HTMLElement) => element.click(), undefined, AT_ONCE)
    .catch(() => {});
}

/** A call in a group first asks for whom it is. */
async function chooseSomebody({ page }: Person, random: Random): Promise<void> {
  const dialog = page.getByRole("dialog");
  const choices = await dialog.getByRole("checkbox").all();
  // Without a dialog there are no checkboxes either, so this may be called after any deed.
  if (choices.length === 0) return;

  const click = (target: Locator) =>
    target.evaluate((element: HTMLElement) => element.click(), undefined, AT_ONCE).catch(() => {});
  for (const choice of choices) if (random() < 0.5) await click(choice);
  await click(dialog.getByRole("button", { name: /完成|确定/ }));
}

async function expectToTalk(one: Person, other: Person): Promise<void> {
  await Promise.all([
    ...[expectToHear(one, other), expectToHear(other, one)],
    ...[expectToSee(one, other), expectToSee(other, one)],
  ]);
}

/** From now on, several times in a tenth of a second. */
function noteReception(userID: string): void {
  // Declared inside because evaluate sends only the text of this function to the page, where
  // constants of the module don't exist.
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
    // The audio context refuses a stream without an audio track by throwing.
    if (srcObject.getAudioTracks().length === 0) return false;

    let analyser = analysers.get(srcObject);
    if (!analyser) {
      analyser = new AnalyserNode(context, { fftSize: samples.length });
      // The analyser isn't connected to the speakers, so measuring adds no sound. Keeping one per
      // stream avoids a new source on every tick.
      context.createMediaStreamSource(srcObject).connect(analyser);
      analysers.set(srcObject, analyser);
    }
    analyser.getFloatTimeDomainData(samples);
    return samples.some((sample) => sample > LOUD);
  };
  setInterval(() => {
    if ([...watchedMedia.players].some(isLoud)) reception.heard.push(Date.now());
    // An attribute selector also works for IDs that start with a digit, which #id wouldn't without
    // escaping.
    const picture = document.querySelector<HTMLVideoElement>(`[id="${userID}"] video`);
    const framesNow = picture?.getVideoPlaybackQuality().totalVideoFrames ?? 0;
    if (framesNow !== frames) reception.seen.push(Date.now());
    frames = framesNow;
  }, 30);
}
declare const watchedMedia: { readonly players: ReadonlySet<HTMLMediaElement> };

function describeBreak([cutAt, mendedAt]: readonly [number, number]): string {
  const describe = (times: readonly number[]) => {
    // With a cut at 10000, mending at 20000 and times 10030 and 21500, the text says after 1.5 s,
    // and 0.03 s after the cut. If nothing came after mending it says Infinity; a last time before
    // the cut gives a negative number.
    const last = times.findLast((time) => time < mendedAt) ?? cutAt;
    const next = times.find((time) => time >= mendedAt) ?? Infinity;
    return `after ${(next - mendedAt) / 1000} s (the last time ${(last - cutAt) / 1000} s after the cut)`;
  };
  return `hears again ${describe(reception.heard)} and sees again ${describe(reception.seen)}`;
}
