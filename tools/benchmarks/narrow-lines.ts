/**
 * What somebody hears and sees of a video call while the line towards them is narrow: through the service, and directly
 * between the same browsers over the same kind of line. `PEOPLE=2 KILOBITS=300 npm run bench narrow-lines` tries one case.
 */
import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { type Browser, chromium } from "@playwright/test";

import { choose, openChats, openGroupOf, press, talk } from "../../tests/callers.ts";
import { openPerson, type Person } from "../../tests/fixtures.ts";
import { writeMovingFilm } from "../../tests/moving-film.ts";
import { readReceivedMedia, watchConnections } from "../../tests/received-media.ts";
import { LocalService } from "../../tests/service.ts";
import { DirectCall } from "../direct-call.ts";

const SYSTEM_BROWSER = "/usr/bin/chromium-headless-shell";
const SIZES = readNumbers("PEOPLE") ?? [2, 4];
const LINES = readNumbers("KILOBITS") ?? [1000, 300, 100];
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

interface Call {
  /** Whose line gets narrow. */
  readonly listener: Person;
  /** Without a number the line is good again. */
  narrow(kilobits?: number): Promise<void>;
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
    `--use-file-for-fake-video-capture=${film}`,
  ],
});
try {
  for (const size of SIZES) {
    for (const way of WAYS) {
      const people = await openPeople(browser, size);
      const call = await (way === "service" ? callOverService(people) : callDirectly(people));
      await pause(SETTLE_MS);
      for (const kilobits of LINES) {
        console.log(`${size} people, ${way}, ${kilobits} kbit/s: ${await measure(call, kilobits)}`);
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
  const names = NAMES.slice(0, size);
  return Promise.all(
    names.map((name) => openPerson(browser, service, name, { initScript: watchConnections })),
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
    listener,
    narrow: (kilobits) =>
      service.post("/test/disturb-media", kilobits === undefined ? {} : { userID, kilobits }),
    end: async () => {
      for (const person of people.slice(1)) await press(person, "挂断");
    },
  };
}

async function callDirectly(people: readonly Person[]): Promise<Call> {
  const [listener] = people;
  const call = await DirectCall.open(people.map(({ page }) => page));
  return {
    listener,
    narrow: async (kilobits = Infinity) => void (call.kilobitsToFirst = kilobits),
    end: async () => call.close(),
  };
}

async function measure({ listener, narrow }: Call, kilobits: number): Promise<string> {
  const { page } = listener;
  const usual = await receive(page, RATE_MS);
  await narrow(kilobits);
  const first = await receive(page, FIRST_MS);
  const later = await receive(page, LATER_MS);
  await narrow();
  const mendedAt = performance.now();
  let recovered = "not again";
  while (performance.now() - mendedAt < LONGEST_RECOVERY_MS) {
    const { kilobits: rate } = await receive(page, RATE_MS);
    if (rate < RECOVERED * usual.kilobits) continue;
    recovered = `again after ${Math.round((performance.now() - mendedAt) / 1000)} s`;
    break;
  }
  return (
    `${first.missing} of the voice missing in the first 5 s, then ${later.missing}; ` +
    `${later.pictures} pictures a second with ${later.kilobits} kbit/s; ` +
    `the old rate of ${usual.kilobits} kbit/s ${recovered}`
  );
}

/** What arrives during a time. */
async function receive(page: Person["page"], milliseconds: number) {
  const before = await readReceivedMedia(page);
  const startedAt = performance.now();
  await pause(milliseconds);
  const after = await readReceivedMedia(page);
  const seconds = (performance.now() - startedAt) / 1000;
  const missing =
    (after.madeUpSamples - before.madeUpSamples) / (after.samples - before.samples || 1);
  const pictures = Object.entries(after.pictures).map(
    ([stream, count]) => (count - (before.pictures[stream] ?? 0)) / seconds,
  );
  return {
    missing: `${(100 * missing).toFixed(1)} %`,
    pictures: pictures.map((count) => count.toFixed(1)).join(" + "),
    kilobits: Math.round(((after.pictureBytes - before.pictureBytes) * 8) / 1000 / seconds),
  };
}

function readNumbers(setting: string): number[] | undefined {
  return process.env[setting]?.split(",").map(Number);
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
