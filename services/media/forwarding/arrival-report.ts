import type { RtcpPacket } from "./rtcp.ts";

/** Times travel in steps of a quarter of a millisecond, and begin at a multiple of 64 milliseconds. */
const MS_PER_STEP = 0.25;
const MS_PER_REFERENCE = 64;

/** Browsers report several times a second. What is longer only costs time. */
const MAX_PACKETS = 4096;

const PacketState = { MISSING: 0, SMALL_STEP: 1, LARGE_STEP: 2 } as const;

/** Read one report at a time. */
const states = new Uint8Array(MAX_PACKETS);

/**
 * Reads when the packets of a connection arrived at a browser, by the browser's clock. `handle` hears of each packet in
 * the order of their numbers; of a missing one without a time.
 */
export function readArrivalReport(
  { body }: RtcpPacket,
  handle: (wireSequence: number, arrivedAt: number | undefined) => void,
): void {
  if (body.length < 16) return;
  const first = body.readUInt16BE(8);
  const count = body.readUInt16BE(10);
  if (count > MAX_PACKETS) return;

  let position = readStates(body, count);
  let time = body.readUIntBE(12, 3) * MS_PER_REFERENCE;
  for (let index = 0; index < count; index += 1) {
    const state = states[index];
    if (state === PacketState.MISSING) {
      handle((first + index) & 0xffff, undefined);
      continue;
    }
    const stepBytes = state === PacketState.SMALL_STEP ? 1 : 2;
    if (position + stepBytes > body.length) return;
    time += (stepBytes === 1 ? body[position] : body.readInt16BE(position)) * MS_PER_STEP;
    position += stepBytes;
    handle((first + index) & 0xffff, time);
  }
}

/** Answers where the times begin. */
function readStates(body: Buffer, count: number): number {
  let position = 16;
  let index = 0;
  states.fill(PacketState.MISSING, 0, count);
  while (index < count && position + 2 <= body.length) {
    const chunk = body.readUInt16BE(position);
    position += 2;
    const isRun = (chunk & 0x8000) === 0;
    if (isRun) {
      const end = Math.min(count, index + (chunk & 0x1fff));
      states.fill((chunk >> 13) & 0b11, index, end);
      index = end;
      continue;
    }
    const bits = chunk & 0x4000 ? 2 : 1;
    for (let shift = 14 - bits; shift >= 0 && index < count; shift -= bits) {
      states[index++] = (chunk >> shift) & ((1 << bits) - 1);
    }
  }
  return position;
}
