/** A message that travels inside a picture: the type of its content, and the content. */
export type SeiContent = [payloadType: number, payload: ArrayBuffer];

export interface UnitPosition {
  start: number;
  /** Where the unit's type stands, right behind the start code. */
  header: number;
}

const START_CODE = [0, 0, 0, 1];
const SEI_TYPE = 6;
const FULL_SIZE_BYTE = 255;
const STOP_BIT = 0x80;
const ESCAPE = 3;

/** Writes a message as a unit of an H.264 stream. */
export function buildSEINalUnit([payloadType, payload]: SeiContent): Uint8Array<ArrayBuffer> {
  const fullBytes = Math.floor(payload.byteLength / FULL_SIZE_BYTE);
  const lastSizeByte = payload.byteLength % FULL_SIZE_BYTE;
  return Uint8Array.from([
    ...START_CODE,
    SEI_TYPE,
    payloadType,
    ...Array<number>(fullBytes).fill(FULL_SIZE_BYTE),
    lastSizeByte,
    ...escape(new Uint8Array(payload), lastSizeByte),
    STOP_BIT,
  ]);
}

/** Reads a unit from its type on. */
export function readSEINalUnit(unit: Uint8Array): SeiContent {
  let offset = 2;
  let size = 0;
  while (unit[offset] === FULL_SIZE_BYTE) {
    size += FULL_SIZE_BYTE;
    offset++;
  }
  const lastSizeByte = unit[offset];
  size += lastSizeByte;
  const payload = unescape(unit.subarray(offset + 1), lastSizeByte).slice(0, size);
  return [unit[1], payload.buffer];
}

export function startsWithSEINalUnit(bytes: Uint8Array): boolean {
  return startsWithStartCode(bytes) && bytes[START_CODE.length] === SEI_TYPE;
}

/** As every H.264 and H.265 frame does, and none of VP8. */
export function startsWithStartCode(bytes: Uint8Array): boolean {
  return START_CODE.every((byte, index) => bytes[index] === byte);
}

export function isSEI(bytes: Uint8Array, { header }: UnitPosition): boolean {
  return bytes[header] === SEI_TYPE;
}

/** A start code is a one behind two or three zeros. */
export function findUnits(bytes: Uint8Array): UnitPosition[] {
  const units: UnitPosition[] = [];
  let zeros = 0;
  for (let index = 0; index < bytes.length; index++) {
    const byte = bytes[index];
    if (byte === 1 && (zeros === 2 || zeros === 3)) {
      units.push({ start: index - zeros, header: index + 1 });
    }
    zeros = byte === 0 ? zeros + 1 : 0;
  }
  return units;
}

/** Without this a decoder would take some contents for a start code, which may begin with the byte before. */
function escape(payload: Uint8Array, byteBefore: number): number[] {
  const escaped: number[] = [];
  let zeros = byteBefore === 0 ? 1 : 0;
  for (const byte of payload) {
    if (zeros === 2 && byte <= ESCAPE) {
      escaped.push(ESCAPE);
      zeros = 0;
    }
    escaped.push(byte);
    zeros = byte === 0 ? zeros + 1 : 0;
  }
  return escaped;
}

function unescape(bytes: Uint8Array, byteBefore: number): Uint8Array<ArrayBuffer> {
  let zeros = byteBefore === 0 ? 1 : 0;
  const kept: number[] = [];
  for (const byte of bytes) {
    if (byte !== ESCAPE || zeros !== 2) kept.push(byte);
    zeros = byte === 0 ? zeros + 1 : 0;
  }
  return Uint8Array.from(kept);
}
