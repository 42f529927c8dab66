import type { CodecName } from "#media/protocol";

const H264_SEQUENCE_PARAMETERS = 7;
const H264_COMBINED = 24;

/** Tells whether a receiver can begin to decode with this packet. */
export function startsKeyFrame(codec: CodecName, payload: Buffer): boolean {
  if (codec === "h264") return startsH264(payload);
  if (codec === "vp8") return startsVp8(payload);
  return false;
}

/** Each key frame brings its parameters first, alone or combined with what follows. */
function startsH264(payload: Buffer): boolean {
  const type = payload[0] & 0x1f;
  if (type !== H264_COMBINED) return type === H264_SEQUENCE_PARAMETERS;

  // Lengths of two bytes stand before each unit.
  for (let unit = 1; unit + 2 < payload.length; unit += 2 + payload.readUInt16BE(unit)) {
    if ((payload[unit + 2] & 0x1f) === H264_SEQUENCE_PARAMETERS) return true;
  }
  return false;
}

function startsVp8(payload: Buffer): boolean {
  const isFirstOfFrame = (payload[0] & 0x10) !== 0 && (payload[0] & 0x07) === 0;
  if (!isFirstOfFrame) return false;

  let frame = 1;
  const hasMore = (payload[0] & 0x80) !== 0;
  if (hasMore) {
    const fields = payload[1];
    frame = 2;
    if (fields & 0x80) frame += payload[2] & 0x80 ? 2 : 1;
    if (fields & 0x40) frame += 1;
    if (fields & 0x30) frame += 1;
  }
  return frame < payload.length && (payload[frame] & 0x01) === 0;
}
