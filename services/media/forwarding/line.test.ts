/*
 * Drives a real `Line` through a simulated network, one millisecond at a time. The line numbers
 * each packet, the packets queue behind `freeAt`, and the browser's side reads them and sends back
 * reports, which move the limit that the encoder follows. A `SimulatedCall` keeps its time, queue
 * and limit from one `pass` to the next, so the order of good and bad stretches matters in each
 * test. Most checks leave out the first seconds of a stretch, in which the line still adapts.
 */
import { expect, it } from "vitest";
import { ArrivalTimes } from "./arrival-times.ts";
import { waitBehindDownload } from "./bad-network.ts";
import { ENVELOPE_BYTES, Line } from "./line.ts";
import { readRtcp } from "./rtcp.ts";
import { WaitingPictures } from "./waiting-pictures.ts";

const REPORT_INTERVAL_MS = 100;
const SOUND_BYTES = 80;
const FRAME_INTERVAL_MS = 66;
const PART_BYTES = 1100;
/** As publishers get to know it, and their encoders obey. */
const LIMIT_DELAY_MS = 300;
const PICTURE_KILOBITS = 1200;
/** In a millisecond. When the browser reports, it may have read half of what waits. */
const MOST_READ_AT_ONCE = 10;
/** The browser's clock is another one. */
const CLOCK_DIFFERENCE_MS = 12_345;

interface Network {
  readonly kilobits: number;
  readonly wayMs: number;
  /** What waits longer is lost. */
  readonly queueMs: number;
  /** How long packets wait at most behind somebody else's download. */
  readonly downloadMs: number;
  /** Of how many packets one is lost. */
  readonly lostOneOf: number;
  /** Now and then the browser is so busy that it reads nothing for a while. */
  readonly busyMs: number;
  readonly busyEveryMs: number;
}
const GOOD: Network = {
  kilobits: 20_000,
  wayMs: 20,
  queueMs: 300,
  downloadMs: 0,
  lostOneOf: Infinity,
  busyMs: 0,
  busyEveryMs: 1000,
};

/** From then on somebody hears a gap. */
const LATE_MS = 70;

interface Second {
  readonly lostVoice: number;
  readonly lateVoice: number;
  readonly pictureKilobits: number;
}

/** A voice and a picture on their way to one browser, over a line with a queue. Time passes as quickly as it can. */
class SimulatedCall {
  /**
   * Asks for more than 255 bytes are cut, and `LineTrials` asks again until its share has left.
   * Without pictures nothing is sent: the trial sees `sentBytes` unchanged and lifts the limit.
   * Has to stand before `waiting`, whose initializer takes the line.
   */
  readonly line: Line = new Line((bytes) => {
    if (this.isFilming) this.send(Math.max(1, Math.min(255, Math.round(bytes))));
  });
  isFilming = true;
  private readonly waiting = new WaitingPictures(this.line);
  private readonly times = new ArrivalTimes();
  private readonly reports: { readonly at: number; readonly bytes: Buffer }[] = [];
  private readonly onTheWay: { readonly number: number; readonly at: number }[] = [];
  private network = GOOD;
  private now = 0;
  /**
   * When the line will be done with all it has taken so far. As far as it lies ahead of `now`, a
   * new packet has to wait.
   */
  private freeAt = 0;
  private sentCount = 0;
  private encoderKilobits: number;

  constructor(private readonly wantedKilobits = PICTURE_KILOBITS) {
    this.encoderKilobits = wantedKilobits;
  }

  /** Answers what arrived in each second. */
  pass(seconds: number, change: Partial<Network> = {}): Second[] {
    // Starts from `GOOD` and not from the last network, so a `pass` without a change makes the
    // line good again.
    this.network = { ...GOOD, ...change };
    return Array.from({ length: seconds }, () => {
      let [lostVoice, lateVoice, pictureBytes] = [0, 0, 0];
      const end = this.now + 1000;
      for (; this.now < end; this.now += 1) {
        if (this.now % 20 === 0) {
          this.waiting.countSound(SOUND_BYTES);
          if (!this.send(SOUND_BYTES)) lostVoice += 1;
          // Looked at after sending, so the wait includes the packet's own time on the line, but
          // not `wayMs`. A voice packet dropped from a long queue counts as lost and as late.
          if (this.freeAt - this.now > LATE_MS) lateVoice += 1;
        }
        if (this.isFilming && this.now % FRAME_INTERVAL_MS === 0) {
          // The sum belongs to this second. A part that leaves `waiting` only after the second is
          // over is counted nowhere, and neither is padding.
          this.film((bytes) => {
            if (this.send(bytes)) pictureBytes += bytes;
          });
        }
        this.arrive();
      }
      return { lostVoice, lateVoice, pictureKilobits: (pictureBytes * 8) / 1000 };
    });
  }

  private send(bytes: number): boolean {
    const { kilobits, wayMs, queueMs, downloadMs, lostOneOf } = this.network;
    // Numbered before it can get lost, so that a loss leaves a gap in the numbers that arrive.
    const number = this.line.number(bytes, this.now);
    this.freeAt = Math.max(this.freeAt, this.now + waitBehindDownload(downloadMs, this.now));
    const startsAt = Math.max(this.now, this.freeAt);
    this.sentCount += 1;
    // `sentCount` is at least 1 here, so its remainder by Infinity is never 0. A dropped packet
    // takes up no time of the line.
    if (startsAt - this.now > queueMs || this.sentCount % lostOneOf === 0) return false;

    // Bits divided by kilobits a second give milliseconds: a voice packet has (80 + 60) * 8 = 1120
    // bits and takes 3.7 ms at 300 kbit/s. With one every 20 ms, the voice needs 56 kbit/s.
    this.freeAt = startsAt + ((bytes + ENVELOPE_BYTES) * 8) / kilobits;
    this.onTheWay.push({ number, at: this.freeAt + wayMs });
    return true;
  }

  private film(sendPart: (bytes: number) => void): void {
    // At 1200 kbit/s that is 1200 * 66 / 8 = 9900 bytes, nine whole parts.
    const frameBytes = (this.encoderKilobits * FRAME_INTERVAL_MS) / 8;
    for (let start = 0; start < frameBytes; start += PART_BYTES) {
      const bytes = Math.min(PART_BYTES, frameBytes - start);
      const leave = () => sendPart(bytes);
      if (this.line.isLimited) this.waiting.add({ bytes, stream, leave }, this.now);
      else leave();
    }
  }

  private arrive(): void {
    const { now, line, waiting, times, reports } = this;
    // Busy time skips the whole step, with the reports on their way back, the trials and the
    // encoder.
    if (now % this.network.busyEveryMs < this.network.busyMs) return;
    // Only the first packet is looked at, so they are read in the order they left. With none left,
    // undefined <= now is false and ends the loop.
    for (let read = 0; read < MOST_READ_AT_ONCE && this.onTheWay[0]?.at <= now; read += 1) {
      times.add(this.onTheWay.shift()!.number, now + CLOCK_DIFFERENCE_MS);
    }
    if (now % REPORT_INTERVAL_MS === 0) {
      const bytes = times.report(1);
      if (bytes) reports.push({ at: now + this.network.wayMs, bytes });
    }
    while (reports[0]?.at <= now) {
      for (const packet of readRtcp(reports.shift()!.bytes)) line.handleReport(packet, now);
      // Needed here, too: once a report has lifted the limit, the branch below no longer runs, and
      // parts still waiting would stay behind.
      waiting.release(now);
    }
    if (line.isLimited) {
      waiting.release(now);
      line.tick(now);
    }
    if (now % LIMIT_DELAY_MS === 0) {
      // A limit of 300 gives 300 * 0.9 - 60 = 210, which leaves room for the voice. Infinity gives
      // `wantedKilobits`; a limit of 30 would give -33, hence the floor.
      this.encoderKilobits = Math.max(30, Math.min(this.wantedKilobits, line.limit * 0.9 - 60));
    }
  }
}

const stream = { isScreen: false, skip: () => {} };

it.each([
  { kilobits: 1000, pictureKilobits: 600 },
  { kilobits: 300, pictureKilobits: 130 },
  { kilobits: 100, pictureKilobits: 10 },
])(
  "carries the voice whole and as much of the picture as $kilobits kbit/s allow, again and again",
  ({ kilobits, pictureKilobits }) => {
    const call = new SimulatedCall();
    expect(call.pass(3).at(-1)!.pictureKilobits).toBeGreaterThan(1000);
    for (let time = 0; time < 3; time += 1) {
      // Voice may get lost in the first three seconds, but not in the nine that follow.
      const narrow = call.pass(12, { kilobits }).slice(3);
      expect(narrow.every(({ lostVoice }) => lostVoice === 0)).toBe(true);
      const sum = narrow.reduce((total, second) => total + second.pictureKilobits, 0);
      expect(sum / narrow.length).toBeGreaterThan(pictureKilobits);

      const good = call.pass(8);
      expect(good.at(-1)!.pictureKilobits).toBeGreaterThan(1000);
      expect(call.line.isLimited).toBe(false);
    }
  },
);

it("carries the voice in time again soon where packets wait for seconds instead of getting lost", () => {
  const call = new SimulatedCall();
  call.pass(3);
  // 16 seconds with 50 voice packets each remain, so fewer than 20 of 800 may be late.
  const seconds = call.pass(20, { kilobits: 300, queueMs: 3000 }).slice(4);
  expect(seconds.reduce((sum, { lateVoice }) => sum + lateVoice, 0)).toBeLessThan(20);
  const sum = seconds.reduce((total, second) => total + second.pictureKilobits, 0);
  expect(sum / seconds.length).toBeGreaterThan(130);
});

it.each([
  { name: "pictures", isFilming: true },
  { name: "sound alone", isFilming: false },
])(
  "lets $name through whole while somebody else's download makes packets wait",
  ({ isFilming }) => {
    const call = new SimulatedCall();
    call.isFilming = isFilming;
    call.pass(3);
    call.pass(5, { downloadMs: 200 });
    for (let second = 0; second < 40; second += 1) {
      // Second by second, so that a limit shows at the end of each one and not only after all 40.
      const [{ pictureKilobits }] = call.pass(1, { downloadMs: 200 });
      expect(call.line.isLimited).toBe(false);
      if (isFilming) expect(pictureKilobits).toBeGreaterThan(1000);
    }
  },
);

it("finds out soon that a line carries more, though its packets take a little longer than before", () => {
  const call = new SimulatedCall();
  call.pass(3);
  call.pass(12, { kilobits: 300 });
  // While the usual delay is still the old one, a burst seems held up for 45 ms and so slower than
  // it was.
  call.pass(10, { wayMs: GOOD.wayMs + 45 });
  expect(call.line.isLimited).toBe(false);
});

it("shows the first picture though the line was full while only the voice used it", () => {
  const call = new SimulatedCall();
  call.isFilming = false;
  call.pass(3);
  // Less than the 56 kbit/s that the voice needs, so it fills the line alone.
  call.pass(1, { kilobits: 40 });
  expect(call.line.isLimited).toBe(true);
  call.pass(3);
  expect(call.line.isLimited).toBe(false);
  call.isFilming = true;
  expect(call.pass(3).at(-1)!.pictureKilobits).toBeGreaterThan(1000);
});

it.each([
  { name: "", change: {} },
  { name: " of a busy browser", change: { busyMs: 150, busyEveryMs: 330 } },
])("tries whether a line$name carries more without holding up the voice", ({ change }) => {
  const call = new SimulatedCall();
  call.pass(3);
  // At a limit of 900, a trial has 900 * 1.8 * 60 / 8 = 12,150 bytes. They leave within 60 ms but
  // take 97 at 1000 kbit/s, so some 37 ms of waiting build up on an empty line, less than
  // `LATE_MS`.
  const seconds = call.pass(60, { kilobits: 1000, ...change }).slice(3);
  expect(seconds.reduce((sum, { lateVoice }) => sum + lateVoice, 0)).toBeLessThan(5);
});

it("keeps the voice whole on a wide line, too, that pictures of many people fill", () => {
  const call = new SimulatedCall(8000);
  call.pass(3);
  const seconds = call.pass(15, { kilobits: 5000 }).slice(3);
  expect(seconds.every(({ lostVoice }) => lostVoice === 0)).toBe(true);
  for (const { pictureKilobits } of seconds) expect(pictureKilobits).toBeGreaterThan(1500);
});

it.each([
  { name: "has become longer", change: { wayMs: 150 } },
  { name: "loses packets however few there are", change: { lostOneOf: 5 } },
  { name: "leads to a busy browser", change: { busyMs: 400 } },
])("doesn't take a line for narrow that $name", ({ change }) => {
  const call = new SimulatedCall();
  call.pass(3);
  const seconds = call.pass(12, change).slice(5);
  // With one packet of five lost, about 960 of 1200 kbit/s are left, still above 800.
  for (const { pictureKilobits } of seconds) expect(pictureKilobits).toBeGreaterThan(800);
  expect(call.line.isLimited).toBe(false);
});

it("takes a line for bad while it loses a packet now and then, and not because it was full", () => {
  const call = new SimulatedCall();
  call.pass(20, { kilobits: 1000 });
  expect(call.line.isLossy).toBe(false);
  call.isFilming = false;
  // Sound alone sends 50 packets a second, so one gets lost every 8 seconds, and `isLossy` has to
  // last through the time between.
  call.pass(10, { lostOneOf: 400 });
  for (let second = 0; second < 20; second += 1) {
    call.pass(1, { lostOneOf: 400 });
    expect(call.line.isLossy).toBe(true);
  }
  call.pass(40);
  expect(call.line.isLossy).toBe(false);
});
