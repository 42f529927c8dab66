/**
 * How long people wait for a call: from the press to the ringing at the other's, and from accepting to the first sound
 * and the first picture on both sides. Two pages of one browser, with the built service.
 */
import { existsSync } from "node:fs";

import { chromium, type Browser, type Page } from "@playwright/test";

import { LocalService } from "../../tests/service.ts";

const SYSTEM_BROWSER = "/usr/bin/chromium-headless-shell";
const CALL_COUNT = 10;
const LONGEST_RINGING_MS = 200;
const LONGEST_SILENCE_MS = 1_000;
/** Calls load once the page is idle after the log-in. */
const LOADING_MS = 8_000;
const PAUSE_MS = 1_000;

interface Person {
  readonly userID: string;
  readonly page: Page;
}

/** In milliseconds since 1970, as the page's clock tells them. */
interface CallTimes {
  pressedAt: number;
  shownAt: number;
  seenAt: number;
  heardAt: number;
}
declare const callTimes: CallTimes;

const service = await LocalService.start();
const browser = await chromium.launch({
  executablePath: existsSync(SYSTEM_BROWSER) ? SYSTEM_BROWSER : undefined,
  args: ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"],
});
const people = [await openPage(browser, "anna"), await openPage(browser, "benny")];
await openChats(people);

const ringing: number[] = [];
const sounds: number[] = [];
const pictures: number[] = [];
for (let count = 0; count < CALL_COUNT; count++) {
  const [caller, callee] = count % 2 === 0 ? people : people.toReversed();
  for (const { page } of people) await page.evaluate(watchCall);
  await caller.page.getByRole("button", { name: "视频通话", exact: true }).click();
  await callee.page.getByRole("button", { name: "接听", exact: true }).click();
  const [called, answered] = await Promise.all([readTimes(caller), readTimes(callee)]);

  ringing.push(answered.shownAt - called.pressedAt);
  for (const { heardAt, seenAt } of [called, answered]) {
    sounds.push(heardAt - answered.pressedAt);
    pictures.push(seenAt - answered.pressedAt);
  }
  await caller.page.getByRole("button", { name: "挂断", exact: true }).click();
  await caller.page.waitForTimeout(PAUSE_MS);
}
await browser.close();
await service.stop();

console.info(`From the press to the ringing at the other's: ${describe(ringing)}`);
console.info(`From accepting to the first sound: ${describe(sounds)}`);
console.info(`From accepting to the first picture: ${describe(pictures)}`);
if (median(ringing) > LONGEST_RINGING_MS) {
  console.error("It takes too long until a call rings.");
  process.exitCode = 1;
}
if (Math.max(median(sounds), median(pictures)) > LONGEST_SILENCE_MS) {
  console.error("It takes too long until people hear and see each other.");
  process.exitCode = 1;
}

async function openPage(browser: Browser, username: string): Promise<Person> {
  const person = { username, nickname: username, password: "correct horse" };
  const session = await service.post<{ userID: string }>("/api/auth/register", person);
  const context = await browser.newContext({
    viewport: { width: 1280, height: 800 },
    locale: "zh-CN",
  });
  await context.addInitScript((text) => {
    localStorage.setItem("zorvik_session", text);
  }, JSON.stringify(session));
  const page = await context.newPage();
  await page.goto(service.address);
  return { userID: session.userID, page };
}

async function openChats([anna, ben]: readonly Person[]): Promise<void> {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "Hello" });
  for (const { page } of [anna, ben]) {
    await page.getByRole("listitem").getByRole("button", { name: "Hello" }).click();
  }
  await anna.page.waitForTimeout(LOADING_MS);
}

/** Notes the last press, and when the call view, the other's picture and the other's voice were there. */
function watchCall(): void {
  const now = (): number => performance.timeOrigin + performance.now();
  const times: CallTimes = { pressedAt: 0, shownAt: 0, seenAt: 0, heardAt: 0 };
  Object.assign(globalThis, { callTimes: times });
  document.addEventListener("click", () => (times.pressedAt ||= now()), {
    capture: true,
    once: true,
  });

  const watcher = new MutationObserver(() => {
    if (document.querySelector("#qepcallkit-id")) times.shownAt ||= now();
    const picture = document.querySelector<HTMLVideoElement>(".player-container video");
    if (!picture) return;

    watcher.disconnect();
    picture.requestVideoFrameCallback(() => (times.seenAt = now()));
  });
  watcher.observe(document.body, { childList: true, subtree: true });

  const { play } = HTMLAudioElement.prototype;
  HTMLAudioElement.prototype.play = function (this: HTMLAudioElement) {
    const { srcObject, muted } = this;
    if (srcObject instanceof MediaStream && !muted) listen(srcObject);
    return play.call(this);
  };

  function listen(stream: MediaStream): void {
    const context = new AudioContext();
    const analyser = new AnalyserNode(context, { fftSize: 256 });
    context.createMediaStreamSource(stream).connect(analyser);
    const samples = new Float32Array(analyser.fftSize);
    const timer = setInterval(() => {
      analyser.getFloatTimeDomainData(samples);
      if (samples.every((sample) => Math.abs(sample) < 0.001)) return;

      times.heardAt ||= now();
      clearInterval(timer);
      void context.close();
    }, 5);
  }
}

async function readTimes({ page }: Person): Promise<CallTimes> {
  await page.waitForFunction(() => callTimes.seenAt > 0 && callTimes.heardAt > 0);
  return page.evaluate(() => callTimes);
}

function median(times: readonly number[]): number {
  return times.toSorted((one, other) => one - other)[Math.floor(times.length / 2)];
}

function describe(times: readonly number[]): string {
  return `${Math.round(median(times))} ms, at most ${Math.round(Math.max(...times))} ms`;
}
