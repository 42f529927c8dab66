/*
 * Turns encoded video frames into one blob, dropping those before the first key frame. Frames with
 * a start code are H.264 and are joined as they stand; others are taken for VP8 and are wrapped in
 * IVF headers. The first frame that is kept decides the form for the whole list.
 */
import { findUnits, startsWithStartCode } from "../../sei/sei-unit.ts";

interface VideoFile {
  content: Blob;
  extension: string;
  frameCount: number;
}

const SEQUENCE_PARAMETERS = 7;
const FRAMES_PER_SECOND = 15;
const IVF_HEADER_BYTES = 32;
const IVF_FRAME_HEADER_BYTES = 12;

/** Makes a file that players open. It begins with the first frame that can be shown without earlier ones. */
export function makeVideoFile(frames: readonly ArrayBuffer[]): VideoFile | undefined {
  const start = frames.findIndex(isKeyFrame);
  if (start < 0) return undefined;

  const shown = frames.slice(start);
  return startsWithStartCode(new Uint8Array(shown[0]))
    ? { content: new Blob(shown), extension: "h264", frameCount: shown.length }
    : { content: makeIvf(shown), extension: "ivf", frameCount: shown.length };
}

function isKeyFrame(frame: ArrayBuffer): boolean {
  const bytes = new Uint8Array(frame);
  // Bit 0 of a VP8 frame's first byte is 0 for a key frame. Without the length check an empty
  // frame would pass, since undefined & 1 is 0 too.
  if (!startsWithStartCode(bytes)) return bytes.length > 0 && (bytes[0] & 1) === 0;
  return findUnits(bytes).some(({ header }) => (bytes[header] & 0x1f) === SEQUENCE_PARAMETERS);
}

/** VP8 has no form for files of its own. The frames' times are not known, so that they follow evenly. */
function makeIvf(frames: readonly ArrayBuffer[]): Blob {
  const keyFrame = new DataView(frames[0]);
  const header = new DataView(new ArrayBuffer(IVF_HEADER_BYTES));
  new Uint8Array(header.buffer).set(new TextEncoder().encode("DKIF"));
  header.setUint16(6, IVF_HEADER_BYTES, true);
  new Uint8Array(header.buffer).set(new TextEncoder().encode("VP80"), 8);
  // A VP8 key frame holds its size at bytes 6 and 8, in 14 bits with scaling bits above: 0x4280
  // gives 640. Other frames have no size there, so the list must begin with a key frame.
  const [width, height] = [6, 8].map((offset) => keyFrame.getUint16(offset, true) & 0x3fff);
  header.setUint16(12, width, true);
  header.setUint16(14, height, true);
  header.setUint32(16, FRAMES_PER_SECOND, true);
  header.setUint32(20, 1, true);
  header.setUint32(24, frames.length, true);

  const parts = frames.flatMap((frame, index) => {
    const frameHeader = new DataView(new ArrayBuffer(IVF_FRAME_HEADER_BYTES));
    frameHeader.setUint32(0, frame.byteLength, true);
    frameHeader.setUint32(4, index, true);
    return [frameHeader.buffer, frame];
  });
  return new Blob([header.buffer, ...parts]);
}
