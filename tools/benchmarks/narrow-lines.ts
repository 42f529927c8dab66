/**
 * What somebody hears and sees of a video call while their line is narrow, or loses packets: through the service, and
 * directly between the same browsers over the same kind of line. The others speak one after the other, and all at once
 * while somebody downloads something.
 * `PEOPLE=2 LINES='{"kilobits":300}' WAYS=service npm run bench narrow-lines` tries one case.
 */
import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { type Browser, chromium } from "@playwright/test";

import type { Disturbance } from "../../services/media/forwarding/bad-network.ts";
import { choose, openChats, openGroupOf, press, talk } from "../../tests/callers.ts";
import { openPerson, type Person } from "../../tests/fixtures.ts";
import { writeMovingFilm } from "../../tests/moving-film.ts";
import { readReceivedMedia, watchConnections } from "../../tests/received-media.ts";
import { LocalService } from "../../tests/service.ts";
import { Conversation } from "../conversation.ts";
import { DirectCall } from "../direct-call.ts";

const SYSTEM_BROWSER = "/usr/bin/chromium-headless-shell";
const SIZES = process.env.PEOPLE?.split(",").map(Number) ?? [2, 3, 4];
const LINES = readLines() ?? [
  { kilobits: 1000 },
  { kilobits: 300 },
  { kilobits: 300, queueMs: 3000 },
  { kilobits: 100 },
  { uplinkKilobits: 1000 },
  { lostPercent: 10 },
  { lostPercent: 20 },
  { kilobits: 20_000, downloadMs: 200 },
];
const WAYS = process.env.WAYS?.split(",") ?? ["service", "directly"];
const NAMES = ["Anna", "Ben", "Carl", "Dora", "Emil", "Fay"];

/** Until the pictures have reached their full rate. */
const SETTLE_MS = 15_000;
const FIRST_MS = 5000;
const LATER_MS = 15_000;
const LONGEST_RECOVERY_MS = 30_000;
/** From this part of it on, the picture counts as having its old rate. */
const RECOVERED = 0.8;
/** Over so long a rate is taken. */
const RATE_MS = 2000;

type Line = Partial<Disturbance>;

interface Call {
  /** The first one's line gets bad. */
  readonly people: readonly Person[];
  disturb(line: Line): Promise<void>;
  end(): Promise<void>;
}

const folder = await mkdtemp(join(tmpdir(), "zorvik-film-"));
const film = join(folder, "film.y4m");
await writeMovingFilm(film);
const service = await LocalService.start();
const browser = await chromium.launch({
  executablePath: existsSync(SYSTEM_BROWSER) ? SYSTEM_BROWSER : undefined,
  args: [
    "--use-fake-device-for-media-stream",
    "--use-fake-ui-for-media-stream",
    "--autoplay-policy=no-user-gesture-required",
    `--use-file-for-fake-video-capture=${film}`,
  ],
});
try {
  for (const size of SIZES) {
    for (const way of WAYS) {
      const people = await openPeople(browser, size);
      const conversation = await Conversation.between(people.map(({ page }) => page));
      const call = await (way === "service" ? callOverService(people) : callDirectly(people));
      await waitForPictures(people[0], size - 1);
      await pause(SETTLE_MS);
      for (const line of LINES) {
        const { kilobits, uplinkKilobits, lostPercent, queueMs, downloadMs } = line;
        const name = [
          kilobits && `${kilobits} kbit/s`,
          uplinkKilobits && `${uplinkKilobits} kbit/s on the way from there`,
          lostPercent && `${lostPercent} % lost`,
          queueMs && `a queue of ${queueMs / 1000} s`,
          downloadMs && `a download that makes packets wait up to ${downloadMs} ms`,
        ];
        const found = await measure(call, conversation, line);
        console.log(`${size} people, ${way}, ${name.filter(Boolean).join(" and ")}: ${found}`);
      }
      await call.end();
      await Promise.all(people.map(({ page }) => page.context().close()));
    }
  }
} finally {
  await browser.close();
  await service.stop();
  await rm(folder, { recursive: true });
}

function openPeople(browser: Browser, size: number): Promise<Person[]> {
  return Promise.all(
    NAMES.slice(0, size).map(async (name) => {
      const person = await openPerson(browser, service, name, { initScript: watchConnections });
      await person.page.getByText("欢迎使用").waitFor();
      return person;
    }),
  );
}

/** As people do it, by the buttons of the app. */
async function callOverService(people: readonly Person[]): Promise<Call> {
  const [listener, ...others] = people;
  if (others.length === 1) {
    await openChats(service, listener, others[0]);
    await talk(listener, others[0], "视频通话");
  } else {
    await openGroupOf(service, people);
    await press(listener, "视频通话");
    const names = others.map(({ nickname }) => nickname);
    await choose(listener.page.getByRole("dialog"), ...names);
    await Promise.all(others.map((other) => press(other, "接听")));
  }
  const { userID } = listener;
  return {
    people,
    disturb: (line) => service.post("/test/disturb-media", { ...line, userID }),
    end: async () => {
      for (const person of people.slice(1)) await press(person, "挂断");
    },
  };
}

async function callDirectly(people: readonly Person[]): Promise<Call> {
  const call = await DirectCall.open(people.map(({ page }) => page));
  return {
    people,
    disturb: async (line) => call.disturb(line),
    end: async () => call.close(),
  };
}

async function measure(
  { people, disturb }: Call,
  conversation: Conversation,
  line: Line,
): Promise<string> {
  const pages = people.map(({ page }) => page);
  const [page, ...speakers] = line.uplinkKilobits ? [pages[1], pages[0]] : pages;
  await conversation.begin(page, speakers);
  if (line.downloadMs) await conversation.speakAtOnce();
  const usual = await receive(page, RATE_MS);
  await disturb(line);
  const missingFirst = await conversation.listen(FIRST_MS);
  const [missingLater, later] = await Promise.all([
    conversation.listen(LATER_MS),
    receive(page, LATER_MS),
  ]);
  await disturb({});
  const mendedAt = performance.now();
  let recovered = "not again";
  while (performance.now() - mendedAt < LONGEST_RECOVERY_MS) {
    const { kilobits: rate } = await receive(page, RATE_MS);
    if (rate < RECOVERED * usual.kilobits) continue;
    recovered = `again after ${Math.round((performance.now() - mendedAt) / 1000)} s`;
    break;
  }
  return (
    `${toPercent(missingFirst)} of the voice missing in the first 5 s, ` +
    `then ${toPercent(missingLater)}; ` +
    `${later.pictures} pictures a second with ${later.kilobits} kbit/s; ` +
    `the old rate of ${usual.kilobits} kbit/s ${recovered}`
  );
}

/** On a busy machine a call begins late, and nothing is missing of what was never sent. */
async function waitForPictures({ page }: Person, count: number): Promise<void> {
  for (;;) {
    const { pictures } = await readReceivedMedia(page);
    if (Object.values(pictures).filter(Boolean).length >= count) return;
    await pause(500);
  }
}

/** What arrives during a time. */
async function receive(page: Person["page"], milliseconds: number) {
  const before = await readReceivedMedia(page);
  const startedAt = performance.now();
  await pause(milliseconds);
  const after = await readReceivedMedia(page);
  const seconds = (performance.now() - startedAt) / 1000;
  const pictures = Object.entries(after.pictures).map(
    ([stream, count]) => (count - (before.pictures[stream] ?? 0)) / seconds,
  );
  return {
    pictures: pictures.map((count) => count.toFixed(1)).join(" + "),
    kilobits: Math.round(((after.pictureBytes - before.pictureBytes) * 8) / 1000 / seconds),
  };
}

function toPercent(part: number): string {
  return `${(100 * part).toFixed(1)} %`;
}

function readLines(): Line[] | undefined {
  const { LINES: lines } = process.env;
  return lines ? (JSON.parse(`[${lines}]`) as Line[]) : undefined;
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
