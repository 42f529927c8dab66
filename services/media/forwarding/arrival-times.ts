/*
 * Collects arrival times by packet number and writes them as RTCP transport-wide feedback. Adding
 * unwraps the 16-bit number and keeps its time until a report takes everything from `next` to
 * `highest`, gaps included. Each report empties the map and moves `next` on, so a packet that
 * comes after its number was reported is dropped. States and steps are worked out before writing,
 * since they decide the length.
 */
import { MediaFeedback, RtcpType, writeFeedback } from "./rtcp.ts";
import { unwrapSequence } from "./rtp-packet.ts";

/** Times travel in these steps. */
const STEPS_PER_MS = 4;
const STEPS_PER_REFERENCE = 64 * STEPS_PER_MS;

const MAX_SMALL_STEP = 255;
const MAX_STEP = 32767;

/** A browser that sends more than this between two reports has jumped. */
const MAX_PACKETS = 1000;
const PACKETS_PER_CHUNK = 7;

const PacketState = { MISSING: 0, SMALL_STEP: 1, LARGE_STEP: 2 } as const;

/** When the packets of a connection arrived: a browser reckons from it how much the line can carry. */
export class ArrivalTimes {
  private readonly steps = new Map<number, number>();
  /** Everything before this has been reported. */
  private next: number | undefined;
  private highest = 0;
  private reportCount = 0;

  add(wireSequence: number, timeMs: number): void {
    const sequence = unwrapSequence(
      wireSequence,
      this.next === undefined ? wireSequence : this.highest,
    );
    this.next ??= sequence;
    if (sequence < this.next) return;
    // After a jump, whatever wasn't reported is given up, which keeps a report to 1001 packets at
    // most.
    if (sequence - this.next > MAX_PACKETS) {
      this.steps.clear();
      this.next = sequence;
    }

    this.highest = Math.max(this.highest, sequence);
    this.steps.set(sequence, Math.round(timeMs * STEPS_PER_MS));
  }

  /** Gives undefined when nothing has arrived since the last report. */
  report(ssrc: number): Buffer | undefined {
    if (this.steps.size === 0) return undefined;

    const first = this.next!;
    const count = this.highest - first + 1;
    // Taken from the earliest time, so that no packet lies before it. 1000 ms are 4000 steps,
    // which gives 15 and leaves a first step of 4000 - 3840 = 160.
    const reference = Math.floor(Math.min(...this.steps.values()) / STEPS_PER_REFERENCE);
    const states: number[] = [];
    const steps: number[] = [];
    let last = reference * STEPS_PER_REFERENCE;
    for (let sequence = first; sequence <= this.highest; sequence += 1) {
      const time = this.steps.get(sequence);
      const step = time === undefined ? undefined : time - last;
      // A step beyond 16 bits, some 8 seconds, can't be written. The packet counts as missing, and
      // `last` stays where the reader's clock is.
      if (time === undefined || step === undefined || Math.abs(step) > MAX_STEP) {
        states.push(PacketState.MISSING);
        continue;
      }
      const isSmall = step >= 0 && step <= MAX_SMALL_STEP;
      states.push(isSmall ? PacketState.SMALL_STEP : PacketState.LARGE_STEP);
      steps.push(step);
      last = time;
    }
    this.steps.clear();
    this.next = this.highest + 1;
    return this.write(ssrc, first, count, reference, states, steps);
  }

  private write(
    ssrc: number,
    first: number,
    count: number,
    reference: number,
    states: readonly number[],
    steps: readonly number[],
  ): Buffer {
    const chunkCount = Math.ceil(count / PACKETS_PER_CHUNK);
    const stepBytes = steps.reduce((sum, step) => sum + (isSmallStep(step) ? 1 : 2), 0);
    // RTCP lengths count in four bytes: three small steps need 8 + 2 + 3 = 13, so 16.
    const contentBytes = Math.ceil((8 + chunkCount * 2 + stepBytes) / 4) * 4;
    const packet = writeFeedback(
      RtcpType.MEDIA_FEEDBACK,
      MediaFeedback.ARRIVAL_TIMES,
      ssrc,
      contentBytes,
    );
    packet.writeUInt16BE(first & 0xffff, 12);
    packet.writeUInt16BE(count, 14);
    packet.writeUIntBE(reference & 0xffffff, 16, 3);
    packet[19] = this.reportCount++ & 0xff;

    let position = 20;
    for (let start = 0; start < count; start += PACKETS_PER_CHUNK) {
      // Two bits for each packet, behind two that say so.
      let chunk = 0b11;
      for (let index = start; index < start + PACKETS_PER_CHUNK; index += 1) {
        // Three small steps give 0b1101010100000000; places past the count are filled as missing.
        chunk = (chunk << 2) | (states[index] ?? PacketState.MISSING);
      }
      packet.writeUInt16BE(chunk, position);
      position += 2;
    }
    // Widths must match the states above, from which the reader learns them.
    for (const step of steps) {
      if (isSmallStep(step)) position = packet.writeUInt8(step, position);
      else position = packet.writeInt16BE(step, position);
    }
    return packet;
  }
}

function isSmallStep(step: number): boolean {
  return step >= 0 && step <= MAX_SMALL_STEP;
}
