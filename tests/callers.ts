import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, LaunchOptions, Locator } from "@playwright/test";

import { CuttableLine } from "./cuttable-line.ts";
import {
  expect,
  openChat,
  openGroup,
  openPerson,
  type Person,
  type PersonOptions,
  test as base,
} from "./fixtures.ts";
import { NEW_PRESS_MS } from "./hands.ts";
import { measureTones, MIDDLE, readColors } from "./senses.ts";
import type { LocalService } from "./service.ts";
import { recordTone } from "./tone-file.ts";

/** What each one's camera shows and the microphone hears, so that the others can tell who it is. */
const SURROUNDINGS = {
  Anna: { color: "red", yuv: [76, 85, 255], tone: 500 },
  Ben: { color: "lime", yuv: [150, 44, 21], tone: 1000 },
  Carl: { color: "blue", yuv: [29, 255, 107], tone: 2000 },
} as const;
type Name = keyof typeof SURROUNDINGS;

/** How loud a tone is at least that comes from somebody. */
export const HEARD_DECIBELS = -75;

const WIDTH = 640;
const HEIGHT = 480;
/** Beginning a call takes its time on a busy machine. */
export const PATIENCE = { timeout: 30_000 };

interface Browsers {
  browsers: Record<Name, Browser>;
}

interface Callers {
  /** Between `distantAnna` and the service. */
  line: CuttableLine;
  distantAnna: Person;
  carl: Person;
  /** Her browser refuses camera and microphone. */
  dora: Person;
  /** Has a microphone and no camera. */
  emil: Person;
}

/** People who can call each other, each in a browser with a camera and a microphone of their own. */
export const test = base.extend<Callers, Browsers>({
  browsers: [
    async ({ playwright, launchOptions }, use) => {
      const folder = await mkdtemp(join(tmpdir(), "zorvik-devices-"));
      const launch = async (name: Name): Promise<Browser> => {
        const args = await makeDevices(folder, name);
        return playwright.chromium.launch(withArguments(launchOptions, args));
      };
      const [Anna, Ben, Carl] = await Promise.all([launch("Anna"), launch("Ben"), launch("Carl")]);
      await use({ Anna, Ben, Carl });
      await Promise.all([Anna, Ben, Carl].map((browser) => browser.close()));
      await rm(folder, { recursive: true });
    },
    { scope: "worker", timeout: 60_000 },
  ],
  anna: async ({ browsers, service }, use) => {
    const anna = await openCaller(browsers.Anna, service, "Anna");
    await use(anna);
    await anna.page.context().close();
  },
  line: async ({ service }, use) => {
    const line = await CuttableLine.open(service.address);
    await use(line);
    line.close();
  },
  distantAnna: async ({ browsers, line, service }, use) => {
    const anna = await openCaller(browsers.Anna, service, "Anna", { address: line.address });
    await use(anna);
    await anna.page.context().close();
  },
  ben: async ({ browsers, service }, use) => {
    const ben = await openCaller(browsers.Ben, service, "Ben", { hasPhone: true });
    await use(ben);
    await ben.page.context().close();
  },
  carl: async ({ browsers, service }, use) => {
    const carl = await openCaller(browsers.Carl, service, "Carl");
    await use(carl);
    await carl.page.context().close();
  },
  dora: async ({ playwright, launchOptions, service }, use) => {
    const refusal = ["--use-fake-ui-for-media-stream=deny"];
    const browser = await playwright.chromium.launch(withArguments(launchOptions, refusal));
    await use(await openCaller(browser, service, "Dora"));
    await browser.close();
  },
  emil: async ({ playwright, launchOptions, service }, use) => {
    const noCamera = ["--use-fake-device-for-media-stream=device-count=0"];
    const browser = await playwright.chromium.launch(withArguments(launchOptions, noCamera));
    await use(await openPerson(browser, service, "Emil", { initScript: watchMedia }));
    await browser.close();
  },
});

/** Whose page is asked later what it has played and captured. */
export function openCaller(
  browser: Browser,
  service: LocalService,
  nickname: string,
  options: Pick<PersonOptions, "address" | "hasPhone"> = {},
): Promise<Person> {
  return openPerson(browser, service, nickname, { ...options, initScript: watchMedia });
}

export function button({ page }: Person, name: string): Locator {
  return page.getByRole("button", { name, exact: true });
}

/** On a button that may come a moment later. */
export async function press(person: Person, name: string): Promise<void> {
  if (name === "挂断") await waitForRest(person, name);
  await button(person, name).click(PATIENCE);
}

/** What has come to the place of the last press takes none there at first, least of all what ends a call. */
async function waitForRest(person: Person, name: string): Promise<void> {
  await expect(button(person, name)).toBeVisible(PATIENCE);
  await person.page.waitForTimeout(NEW_PRESS_MS);
}

/** Calls somebody, who answers. */
export async function talk(
  caller: Person,
  callee: Person,
  kind: "语音通话" | "视频通话",
): Promise<void> {
  await press(caller, kind);
  await waitForRest(callee, "接听");
  await press(callee, "接听");
}

export async function expectLine({ page }: Person, text: string | RegExp): Promise<void> {
  await expect(page.getByRole("log").getByText(text, { exact: true }).last()).toBeVisible(PATIENCE);
}

/** Each looks at the chat with the other. */
export async function openChats(service: LocalService, anna: Person, ben: Person): Promise<void> {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "在吗" });
  await Promise.all([openChat(anna, ben.nickname), openChat(ben, anna.nickname)]);
}

/** The first one looks at the chat of a group with all of them. */
export async function openGroupOf(service: LocalService, people: readonly Person[]): Promise<void> {
  // Whoever is still logging in when it is made learns of it late.
  await Promise.all(people.map(({ page }) => expect(page.getByText("欢迎使用")).toBeVisible()));
  const userIDs = people.map(({ userID }) => userID);
  await service.post("/test/create-group", { name: "船社", userIDs });
  await openGroup(people[0].page, "船社");
}

/** Picks members for a group call. */
export async function choose(dialog: Locator, ...names: string[]): Promise<void> {
  for (const name of names) await dialog.getByRole("checkbox", { name }).click(PATIENCE);
  await dialog.getByRole("button", { name: /完成|确定/ }).click();
}

/** One's own picture is the view of "localVideo", that of others the view of their user ID. */
export async function expectToSee(viewer: Person, seen: Person): Promise<void> {
  const viewID = viewer === seen ? "localVideo" : seen.userID;
  const picture = viewer.page.locator(`[id="${viewID}"] video`);
  const { color } = SURROUNDINGS[seen.nickname as Name];
  await expect.poll(() => picture.evaluateAll(readColors, [MIDDLE]), PATIENCE).toEqual([color]);
}

export async function expectToHear(listener: Person, ...speakers: Person[]): Promise<void> {
  const tones = speakers.map(({ nickname }) => SURROUNDINGS[nickname as Name].tone);
  await expect.poll(() => hearTones(listener, tones), PATIENCE).toEqual(tones);
}

/** Answers those of the tones that come from the others. */
export async function hearTones({ page }: Person, tones: readonly number[]): Promise<number[]> {
  const sounds = await page.evaluateHandle(getPlayedSounds);
  const levels = await sounds.evaluate(measureTones, tones);
  return tones.filter((_, index) => levels[index] > HEARD_DECIBELS);
}

/** Nothing is left of a call: no window, no tone, no camera and no microphone. */
export async function expectToBeFree({ page }: Person): Promise<void> {
  await expect(page.locator("#qepcallkit-id")).toHaveCount(0, PATIENCE);
  await expect
    .poll(() =>
      page.evaluate(() => ({
        playing: [...watchedMedia.players].filter((player) => !player.paused).length,
        captured: [...watchedMedia.tracks].filter((track) => track.readyState === "live").length,
      })),
    )
    .toEqual({ playing: 0, captured: 0 });
}

/** Cameras that are on at the moment, whoever sees them. */
export function countOpenCameras({ page }: Person): Promise<number> {
  return page.evaluate(
    () =>
      [...watchedMedia.tracks].filter(
        ({ kind, readyState }) => kind === "video" && readyState === "live",
      ).length,
  );
}

/** How often the person's browser has opened the camera, be it for a moment. */
export function countCameras({ page }: Person): Promise<number> {
  return page.evaluate(
    () => [...watchedMedia.tracks].filter(({ kind }) => kind === "video").length,
  );
}

/** What the page has ever played or captured. */
interface WatchedMedia {
  readonly players: Set<HTMLMediaElement>;
  readonly tracks: Set<MediaStreamTrack>;
}
declare const watchedMedia: WatchedMedia;

export function watchMedia(): void {
  const watched: WatchedMedia = { players: new Set(), tracks: new Set() };
  Object.assign(globalThis, { watchedMedia: watched });

  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function (this: HTMLMediaElement) {
    watched.players.add(this);
    return play.call(this);
  };
  const { getUserMedia } = MediaDevices.prototype;
  MediaDevices.prototype.getUserMedia = async function (this: MediaDevices, constraints) {
    const stream = await getUserMedia.call(this, constraints);
    for (const track of stream.getTracks()) watched.tracks.add(track);
    return stream;
  };
}

/** Runs in the page. Answers what the person hears. */
export function getPlayedSounds(): MediaStream[] {
  return [...watchedMedia.players].flatMap(({ srcObject, paused, muted }) => {
    const hasSound = srcObject instanceof MediaStream && srcObject.getAudioTracks().length > 0;
    return hasSound && !paused && !muted ? [srcObject] : [];
  });
}

function withArguments(options: LaunchOptions, args: readonly string[]): LaunchOptions {
  return { ...options, args: [...(options.args ?? []), ...args] };
}

/** Answers what tells the browser of them. */
async function makeDevices(folder: string, name: Name): Promise<readonly string[]> {
  const { yuv, tone } = SURROUNDINGS[name];
  const [picture, sound] = [join(folder, `${name}.y4m`), join(folder, `${name}.wav`)];
  await writeFile(picture, drawPicture(yuv));
  // The browser repeats it.
  await writeFile(sound, recordTone(tone, 1));
  return [
    `--use-file-for-fake-video-capture=${picture}`,
    `--use-file-for-fake-audio-capture=${sound}`,
  ];
}

/** A film of a single picture, which the browser repeats. */
function drawPicture([y, u, v]: readonly [number, number, number]): Buffer {
  const size = WIDTH * HEIGHT;
  return Buffer.concat([
    Buffer.from(`YUV4MPEG2 W${WIDTH} H${HEIGHT} F15:1 Ip A1:1 C420jpeg\nFRAME\n`),
    Buffer.alloc(size, y),
    Buffer.alloc(size / 4, u),
    Buffer.alloc(size / 4, v),
  ]);
}
