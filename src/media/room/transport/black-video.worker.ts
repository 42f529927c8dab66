/**
 * Looks at a picture a second of each track, apart from the page's own work. It tells of three black
 * ones in a row, and gives up at the time limit.
 */
export interface BlackVideoRequest {
  type: "addTrack" | "removeTrack";
  trackId: string;
  /** In milliseconds. */
  timeout?: number;
  readable?: ReadableStream<VideoFrame>;
}

export interface BlackVideoNotice {
  type: "blackCount" | "black" | "timeout" | "error" | "log";
  trackId: string;
  count?: number;
  message?: string;
}

interface Check {
  readonly reader: ReadableStreamDefaultReader<VideoFrame>;
  readonly timer: ReturnType<typeof setTimeout>;
  readonly interval: ReturnType<typeof setInterval>;
  blackCount: number;
}

const SAMPLE_INTERVAL_MS = 1000;
const BLACK_FRAMES = 3;
const SAMPLED_PIXELS = 100;

const checks = new Map<string, Check>();
let canvas: OffscreenCanvas | undefined;

globalThis.onmessage = ({ data }: MessageEvent<BlackVideoRequest>) => {
  const { type, trackId, timeout, readable } = data;
  if (type === "removeTrack") endCheck(trackId);
  else if (readable && !checks.has(trackId)) startCheck(trackId, readable, timeout);
};

function startCheck(trackId: string, readable: ReadableStream<VideoFrame>, timeout?: number): void {
  checks.set(trackId, {
    reader: readable.getReader(),
    timer: setTimeout(() => endCheck(trackId, "timeout"), timeout),
    interval: setInterval(() => void sample(trackId), SAMPLE_INTERVAL_MS),
    blackCount: 0,
  });
}

function endCheck(trackId: string, reason?: "timeout" | "black" | "error"): void {
  const check = checks.get(trackId);
  if (!check) return;

  clearTimeout(check.timer);
  clearInterval(check.interval);
  void check.reader.cancel().catch(() => {});
  checks.delete(trackId);
  if (reason) tell({ type: reason, trackId });
}

async function sample(trackId: string): Promise<void> {
  const check = checks.get(trackId);
  if (!check) return;

  try {
    const { value: frame } = await check.reader.read();
    if (!frame) return;

    check.blackCount = isFrameBlack(frame) ? check.blackCount + 1 : 0;
    if (check.blackCount === 0) return;
    tell({ type: "blackCount", trackId, count: check.blackCount });
    if (check.blackCount >= BLACK_FRAMES) endCheck(trackId, "black");
  } catch (error) {
    tell({ type: "log", trackId, message: `[worker] check black video error: ${String(error)}` });
    endCheck(trackId, "error");
  }
}

function isFrameBlack(frame: VideoFrame): boolean {
  try {
    const { codedWidth: width, codedHeight: height } = frame;
    if (canvas?.width !== width || canvas.height !== height) {
      canvas = new OffscreenCanvas(width, height);
    }
    const context = canvas.getContext("2d", { willReadFrequently: true })!;
    context.drawImage(frame, 0, 0, width, height);
    const { data } = context.getImageData(0, 0, width, height);
    return Array.from({ length: SAMPLED_PIXELS }).every(() =>
      isBlack(data, Math.floor(Math.random() * width * height) * 4),
    );
  } finally {
    frame.close();
  }
}

/** What is transparent has not been drawn. */
function isBlack(data: Uint8ClampedArray, start: number): boolean {
  const [red, green, blue, alpha] = data.subarray(start, start + 4);
  return alpha > 0 && red + green + blue === 0;
}

function tell(notice: BlackVideoNotice): void {
  globalThis.postMessage(notice);
}
