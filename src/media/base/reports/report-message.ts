import { ByteWriter } from "./byte-streams.ts";

type Value = string | number | boolean | object;

const LENGTH_FOLLOWS = 2;

/** Writes the values one after the other, each behind the number of its place: the names aren't sent. */
export function encodeReportMessage(record: object): Uint8Array<ArrayBuffer> {
  const message = new ByteWriter();
  for (const [index, value] of Object.values(record).entries()) {
    writeField(message, index + 1, value as Value);
  }
  return message.data;
}

function writeField(message: ByteWriter, place: number, value: Value): void {
  const tag = place * 8;
  if (typeof value === "number" || typeof value === "boolean") {
    message.writeUint8(tag);
    message.writeBytes(encodeVarint(Number(value)));
    return;
  }

  const content =
    typeof value === "string" ? new TextEncoder().encode(value) : encodeReportMessage(value);
  message.writeUint8(tag + LENGTH_FOLLOWS);
  message.writeBytes(encodeVarint(content.length));
  message.writeBytes(content);
}

/** Seven bits a byte, the lowest first; all but the last have the top bit set. */
export function encodeVarint(number: number): Uint8Array {
  const bytes: number[] = [];
  for (let rest = number; ; rest >>>= 7) {
    if (rest >>> 7 === 0) return Uint8Array.of(...bytes, rest);
    bytes.push((rest & 0x7f) | 0x80);
  }
}
