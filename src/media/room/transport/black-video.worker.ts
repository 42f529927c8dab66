/**
 * Looks at a picture a second of each track, apart from the page's own work. It tells of three black
 * ones in a row, and gives up at the time limit.
 */
export interface BlackVideoRequest {
  type: "addTrack" | "removeTrack";
  id: string;
  /** In milliseconds. */
  timeout?: number;
  /**
   * Comes with addTrack only; without it that request is ignored.
   */
  readable?: ReadableStream<VideoFrame>;
}

export interface BlackVideoNotice {
  /**
   * The notices "black", "timeout" and "error" end a check; "blackCount" and "log" are sent along
   * the way.
   */
  type: "blackCount" | "black" | "timeout" | "error" | "log";
  id: string;
  count?: number;
  message?: string;
}

interface Check {
  readonly reader: ReadableStreamDefaultReader<VideoFrame>;
  readonly timer: ReturnType<typeof setTimeout>;
  readonly interval: ReturnType<typeof setInterval>;
  /**
   * Black samples in a row, set back to 0 by the first one that shows something.
   */
  blackCount: number;
}

const SAMPLE_INTERVAL_MS = 1000;
const BLACK_FRAMES = 3;
const SAMPLED_PIXELS = 100;

const checks = new Map<string, Check>();
/**
 * Shared by all checks. That works because a frame is drawn and read back without an await in
 * between.
 */
let canvas: OffscreenCanvas | undefined;

globalThis.onmessage = ({ data }: MessageEvent<BlackVideoRequest>) => {
  const { type, id, timeout, readable } = data;
  // A check that is ended by request sends no notice back.
  if (type === "removeTrack") endCheck(id);
  else if (readable && !checks.has(id)) startCheck(id, readable, timeout);
};

function startCheck(id: string, readable: ReadableStream<VideoFrame>, timeout?: number): void {
  // The check ends by the timer, by a removal, by the third black sample or by an error, whichever
  // comes first.
  checks.set(id, {
    reader: readable.getReader(),
    timer: setTimeout(() => endCheck(id, "timeout"), timeout),
    interval: setInterval(() => void sample(id), SAMPLE_INTERVAL_MS),
    blackCount: 0,
  });
}

function endCheck(id: string, reason?: "timeout" | "black" | "error"): void {
  const check = checks.get(id);
  // Several causes may end the same check; the first one deletes it and the later ones stop here,
  // so at most one closing notice is sent.
  if (!check) return;

  clearTimeout(check.timer);
  clearInterval(check.interval);
  // Frees the track's stream. A read that still waits then resolves without a frame, and sample()
  // leaves quietly.
  void check.reader.cancel().catch(() => {});
  checks.delete(id);
  if (reason) tell({ type: reason, id });
}

async function sample(id: string): Promise<void> {
  const check = checks.get(id);
  if (!check) return;

  try {
    const { value: frame } = await check.reader.read();
    // The stream has ended; the check itself stays until its timer or a removal clears it.
    if (!frame) return;

    // Black, black, bright, black counts 1, 2, 0, 1, so only three without a break reach the
    // limit.
    check.blackCount = isFrameBlack(frame) ? check.blackCount + 1 : 0;
    if (check.blackCount === 0) return;
    tell({ type: "blackCount", id, count: check.blackCount });
    if (check.blackCount >= BLACK_FRAMES) endCheck(id, "black");
  } catch (error) {
    tell({ type: "log", id, message: `[worker] check black video error: ${String(error)}` });
    endCheck(id, "error");
  }
}

function isFrameBlack(frame: VideoFrame): boolean {
  try {
    const { codedWidth: width, codedHeight: height } = frame;
    if (canvas?.width !== width || canvas.height !== height) {
      // Made anew only when the size differs from the last frame's, as allocating for each sample
      // would be wasteful.
      canvas = new OffscreenCanvas(width, height);
    }
    const context = canvas.getContext("2d", { willReadFrequently: true })!;
    context.drawImage(frame, 0, 0, width, height);
    const { data } = context.getImageData(0, 0, width, height);
    // Random pixels stand for the whole picture, and the first one that isn't black ends the
    // search. Each pixel takes four bytes: at 320 by 180 a random value of 0.5 picks pixel 28800,
    // which starts at byte 115200.
    return Array.from({ length: SAMPLED_PIXELS }).every(() =>
      isBlack(data, Math.floor(Math.random() * width * height) * 4),
    );
  } finally {
    // Frames must be closed by hand, also after an error, or the source runs out of buffers and
    // stalls.
    frame.close();
  }
}

/** What is transparent has not been drawn. */
function isBlack(data: Uint8ClampedArray, start: number): boolean {
  const [red, green, blue, alpha] = data.subarray(start, start + 4);
  // Only pure black counts: 0, 0, 0 with alpha 255 does, while 1, 0, 0 doesn't.
  return alpha > 0 && red + green + blue === 0;
}

function tell(notice: BlackVideoNotice): void {
  globalThis.postMessage(notice);
}
