import { readFile } from "node:fs/promises";

import type { Page } from "@playwright/test";

import { readReceivedMedia } from "../tests/received-media.ts";

const SPEECH_FILE = "tests/speech.ogg";
const TURN_MS = 2500;

/** When a page's microphone hears somebody: in one of so many turns, again and again. */
interface Turns {
  own: number;
  count: number;
}
declare const turns: Turns;

/** People who speak one after the other, or all at once, so that it can be told whether a listener misses some of it. */
export class Conversation {
  /** To be made before the pages open their microphones. */
  static async between(pages: readonly Page[]): Promise<Conversation> {
    const speech = [...(await readFile(SPEECH_FILE))];
    await Promise.all(pages.map((page) => page.evaluate(openMouth, [speech, TURN_MS] as const)));
    return new Conversation(pages);
  }

  private listener!: Page;
  /** Those by which the listener gets the speakers, in the order of their turns. */
  private streams: readonly string[] = [];
  private areAllSpeaking = false;

  private constructor(private readonly pages: readonly Page[]) {}

  /** Over a good line: the listener has to hear everybody once. */
  async begin(listener: Page, speakers: readonly Page[]): Promise<void> {
    this.listener = listener;
    this.areAllSpeaking = false;
    const count = speakers.length;
    await this.takeTurns((page) => ({ own: speakers.indexOf(page), count }));
    await pause(TURN_MS);
    const streams = new Map<number, string>();
    while (new Set(streams.values()).size < count) {
      const turn = findTurn(count);
      const stream = await this.findLoudest();
      if (stream) streams.set(turn, stream);
    }
    this.streams = speakers.map((_, turn) => streams.get(turn)!);
  }

  /** From now on nobody waits for the others. */
  async speakAtOnce(): Promise<void> {
    this.areAllSpeaking = true;
    await this.takeTurns((page) => ({ own: page === this.listener ? -1 : 0, count: 1 }));
  }

  /** Answers which part of what was said during a time had to be made up. */
  async listen(milliseconds: number): Promise<number> {
    const endsAt = Date.now() + milliseconds;
    let [samples, madeUpSamples] = [0, 0];
    while (Date.now() < endsAt) {
      const spoken = this.areAllSpeaking
        ? this.streams
        : [this.streams[findTurn(this.streams.length)]];
      const { voices: before } = await readReceivedMedia(this.listener);
      await pause(Math.min(endsAt - Date.now(), untilNextTurn()));
      const { voices: after } = await readReceivedMedia(this.listener);
      for (const stream of spoken) {
        samples += after[stream].samples - before[stream].samples;
        madeUpSamples += after[stream].madeUpSamples - before[stream].madeUpSamples;
      }
    }
    return madeUpSamples / Math.max(1, samples);
  }

  private async takeTurns(turnsOf: (page: Page) => Turns): Promise<void> {
    for (const page of this.pages) {
      await page.evaluate((changed) => void Object.assign(turns, changed), turnsOf(page));
    }
  }

  /** In the rest of a turn, and where that is short, in the next one. */
  private async findLoudest(): Promise<string | undefined> {
    const { voices: before } = await readReceivedMedia(this.listener);
    await pause(untilNextTurn());
    const { voices } = await readReceivedMedia(this.listener);
    const energyOf = (stream: string) => voices[stream].energy - (before[stream]?.energy ?? 0);
    return Object.keys(voices).toSorted((one, other) => energyOf(other) - energyOf(one))[0];
  }
}

/** Runs in the page. */
function openMouth([speech, turnMs]: readonly [number[], number]): void {
  Object.assign(globalThis, { turns: { own: -1, count: 1 } satisfies Turns });
  const { mediaDevices } = navigator;
  const getUserMedia = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = async (constraints) => {
    const stream = await getUserMedia(constraints);
    if (stream.getAudioTracks().length === 0) return stream;

    const context = new AudioContext();
    const buffer = await context.decodeAudioData(Uint8Array.from(speech).buffer);
    const microphone = context.createMediaStreamDestination();
    // A room is never silent, and browsers send nothing of one that is.
    const noise = context.createBuffer(1, context.sampleRate, context.sampleRate);
    noise.copyToChannel(
      Float32Array.from({ length: noise.length }, () => Math.random() / 2000),
      0,
    );
    const room = new AudioBufferSourceNode(context, { buffer: noise, loop: true });
    room.connect(microphone);
    room.start();
    let lastTurn = 0;
    setInterval(() => {
      const turn = Math.floor(Date.now() / turnMs);
      if (turn === lastTurn) return;
      lastTurn = turn;
      if (turn % turns.count !== turns.own) return;
      const words = new AudioBufferSourceNode(context, { buffer });
      words.connect(microphone);
      words.start(0, 0, turnMs / 1000);
    }, 10);
    return new MediaStream([...stream.getVideoTracks(), ...microphone.stream.getAudioTracks()]);
  };
}

function findTurn(count: number): number {
  return Math.floor(Date.now() / TURN_MS) % count;
}

function untilNextTurn(): number {
  return TURN_MS - (Date.now() % TURN_MS);
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
