/*
 * Plays conversations packet by packet on a made-up clock, without any network, and checks who
 * gets through a line that is too narrow for all. The table of cases goes through one helper,
 * which feeds each voice, asks at once whether it passes, and lets a new choice be made from time
 * to time. The other tests drive the voices themselves, for missing levels, quiet microphones and
 * crowding.
 */
import { expect, it } from "vitest";
import { ChosenVoices, Voice } from "./voices.ts";

const PACKET_MS = 20;
const CHOICE_MS = 250;
/** Kilobits a second, for one voice alone. */
const LINE_RATE = 85;
/**
 * Decibels below the loudest, so the smaller number is the louder one.
 */
const [LOUD, QUIET] = [25, 70];

/** Seconds. */
type Span = readonly [from: number, to: number];

/** Answers whether somebody went over the line in all or in none of the packets of a time, or in some. */
function converse(speech: readonly (readonly Span[])[], noise = QUIET) {
  const voices = speech.map(() => new Voice());
  const passed = speech.map((): boolean[] => []);
  const chosen = new ChosenVoices();
  for (let now = 0; now < 30_000; now += PACKET_MS) {
    for (const [index, voice] of voices.entries()) {
      const isSpeaking = speech[index].some(([from, to]) => now >= from * 1000 && now < to * 1000);
      // Noise at 45 passes for speech during the first 2.5 s, until the reckoned noise has gone
      // from 60 to 55 in steps of 0.04. So speech in the noisy case begins much later.
      const soundLevel = isSpeaking ? LOUD : noise;
      voice.handlePacket({ soundLevel, payload: Buffer.alloc(100) }, now);
      // Asking has an effect: it may admit a beginner beside the chosen ones. In a crowd the order
      // of the voices therefore decides who gets in.
      passed[index].push(chosen.has(voice, now));
    }
    if (now % CHOICE_MS === 0) chosen.choose(LINE_RATE, voices, now);
  }
  return (person: number, [from, to]: Span) => {
    // From 4 to 4.5 s are packets 200 to 224.
    const part = passed[person].slice((from * 1000) / PACKET_MS, (to * 1000) / PACKET_MS);
    if (part.every(Boolean)) return "whole";
    return part.some(Boolean) ? "in part" : "out";
  };
}

interface Case {
  name: string;
  speech: Span[][];
  noise?: number;
  /**
   * The person's index, and a time in which every packet must pass. What neither list names isn't
   * checked, such as a word fading away.
   */
  whole: [number, Span][];
  out: [number, Span][];
}

it.each<Case>([
  {
    name: "one after the other",
    speech: [[[1, 4]], [[4, 7]], [[7, 10]]],
    whole: [
      [0, [1, 4]],
      [1, [4, 7]],
      [2, [7, 10]],
    ],
    out: [
      [0, [6, 12]],
      [1, [1, 4]],
      [2, [1, 7]],
    ],
  },
  {
    name: "somebody who goes on, or plays music, while others say a short word",
    speech: [[[1, 29]], [[4, 4.5]], [[20, 20.5]]],
    whole: [
      [0, [1, 29]],
      [1, [4, 4.5]],
      [2, [20, 20.5]],
    ],
    out: [[1, [5, 12]]],
  },
  {
    name: "whoever speaks beside a noise that never ends",
    speech: [
      [[0, 12]],
      [
        [3, 7],
        [7.5, 10],
      ],
      [],
    ],
    whole: [[1, [3, 10]]],
    out: [[0, [5, 10]]],
  },
  {
    name: "whoever speaks where everybody's place is noisy",
    speech: [[[20, 23]], [[25, 28]], []],
    noise: 45,
    whole: [
      [0, [20, 23]],
      [1, [25, 28]],
    ],
    out: [[0, [27, 30]]],
  },
  {
    name: "one and one more of a crowd that laughs",
    speech: [[[5, 6]], [[5, 6]], [[5, 6]], [[5, 6]]],
    whole: [
      [0, [5, 6]],
      [1, [5, 6]],
    ],
    out: [
      [2, [5, 6]],
      [3, [5, 6]],
    ],
  },
])("lets through whole, where only one fits: $name", ({ speech, noise, whole, out }) => {
  const hear = converse(speech, noise);
  for (const [person, span] of whole)
    expect([person, span, hear(person, span)]).toEqual([person, span, "whole"]);
  for (const [person, span] of out)
    expect([person, span, hear(person, span)]).toEqual([person, span, "out"]);
});

it("leaves nobody out while there is room, and hears those who don't tell how loud they are when others are silent", () => {
  const voices = [new Voice(), new Voice(), new Voice()];
  const chosen = new ChosenVoices();
  const listChosen = (lineRate: number) => {
    chosen.choose(lineRate, voices, 5000);
    return voices.filter((voice) => chosen.has(voice, 5000));
  };
  expect(listChosen(200)).toEqual(voices);
  expect(chosen.canTalk).toBe(true);
  // Without a level it counts as speech and ranks at 0. The silent ones have -127, less 50 for
  // five seconds without a packet.
  voices[1].handlePacket({ soundLevel: undefined, payload: Buffer.alloc(100) }, 5000);
  expect(listChosen(LINE_RATE)).toEqual([voices[1]]);
  expect(chosen.canTalk).toBe(false);
});

it("lets through the loudest of those whose microphones are too quiet to tell speech from noise", () => {
  // None is 10 decibels louder than the noise, so loudness decides. The 8 between 62 and 54
  // outweigh the 6 that protect whoever was chosen before.
  const voices = [62, 54, 70].map((soundLevel) => ({ voice: new Voice(), soundLevel }));
  const chosen = new ChosenVoices();
  for (let now = 0; now < 3000; now += PACKET_MS) {
    for (const { voice, soundLevel } of voices) {
      voice.handlePacket({ soundLevel, payload: Buffer.alloc(100) }, now);
    }
    if (now % CHOICE_MS === 0)
      chosen.choose(
        LINE_RATE,
        voices.map(({ voice }) => voice),
        now,
      );
  }
  expect(voices.map(({ voice }) => chosen.has(voice, 3000))).toEqual([false, true, false]);
});

it("tells cameras to wait while somebody speaks for whom there is no room", () => {
  const voices = [new Voice(), new Voice(), new Voice()];
  const chosen = new ChosenVoices();
  const sing = (count: number, until: number) => {
    for (; now < until; now += PACKET_MS) {
      for (const voice of voices.slice(0, count)) {
        voice.handlePacket({ soundLevel: LOUD, payload: Buffer.alloc(100) }, now);
      }
      if (now % CHOICE_MS === 0) chosen.choose(2 * LINE_RATE, voices, now);
    }
    return chosen.isCrowded(now);
  };
  let now = 1000;
  // Each call goes on where the one before stopped, so their order matters. The last lasts 7 s,
  // long enough for the 3 s of crowding to run out.
  expect([sing(2, 5000), sing(3, 8000), sing(2, 15_000)]).toEqual([false, true, false]);
});
