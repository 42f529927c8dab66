import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";

/** Shows a frame to whoever records them, and passes it on as it is. */
export function passFrameWithDump({
  frame,
  onDump,
}: {
  frame: EncodedFrame;
  onDump?: () => void;
}): EncodedFrame {
  onDump?.();
  return frame;
}
