import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";
import {
  buildSEINalUnit,
  findUnits,
  isSEI,
  readSEINalUnit,
  startsWithSEINalUnit,
  startsWithStartCode,
  type SeiContent,
} from "./sei-unit.ts";

/** A frame's own units and messages together. */
const MAX_UNITS = 9;

interface EncodeInput {
  frame: EncodedFrame;
  /** Messages that wait for a frame; those that go with this one leave the list. */
  seiMessageList?: SeiContent[];
}

interface DecodeInput {
  frame: EncodedFrame;
  /** Gets the messages in the order in which they were sent. */
  onSEI?: (messages: SeiContent[]) => void;
}

/** Puts waiting messages in front of a picture. They would destroy one in VP8, so there they wait on. */
export function encodeSEIFrame({ frame, seiMessageList = [] }: EncodeInput): EncodedFrame {
  const picture = new Uint8Array(frame.data);
  if (seiMessageList.length === 0 || !startsWithStartCode(picture)) return frame;

  const room = Math.max(0, MAX_UNITS - findUnits(picture).length);
  const messages = seiMessageList.splice(0, room).toReversed().map(buildSEINalUnit);
  if (messages.length > 0) frame.data = concatenate([...messages, picture]);
  return frame;
}

/** Takes the messages off a picture. */
export function decodeSEIFrame({ frame, onSEI }: DecodeInput): EncodedFrame {
  const bytes = new Uint8Array(frame.data);
  if (!startsWithSEINalUnit(bytes)) return frame;

  const units = findUnits(bytes);
  const picture = units.findIndex((unit) => !isSEI(bytes, unit));
  // Without a picture the last unit has no end, and may be cut off.
  const messages = units
    .slice(0, picture)
    .map(({ header }, index) => readSEINalUnit(bytes.subarray(header, units[index + 1].start)));
  if (picture > 0) frame.data = bytes.slice(units[picture].start).buffer;
  onSEI?.(messages.toReversed());
  return frame;
}

function concatenate(parts: readonly Uint8Array[]): ArrayBuffer {
  const joined = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let offset = 0;
  for (const part of parts) {
    joined.set(part, offset);
    offset += part.length;
  }
  return joined.buffer;
}
