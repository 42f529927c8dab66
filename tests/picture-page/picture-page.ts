/** A page that draws pictures through the graph. Browser tests look at the track that comes out. */
import { loggerManager } from "../../src/media/base/reports/logger.ts";
import { Canvas2dVideoContext } from "../../src/media/track/graph/canvas-2d-context.ts";
import type { VideoContext } from "../../src/media/track/graph/video-context.ts";
import { WebGLVideoContext } from "../../src/media/track/graph/webgl-context.ts";
import { type Place, readColors } from "../senses.ts";

export type ContextKind = "webgl" | "2d";

export interface PicturePage {
  /** Draws the camera, or a still picture whose corners are red, green, blue and white. */
  draw(kind: ContextKind, source: "camera" | "colors"): Promise<void>;
  /** What the live track shows, from left to right and from top to bottom. */
  readCorners(): Promise<string[]>;
  /** How many new pictures the live track shows in the next seconds. */
  countPictures(seconds: number): Promise<number>;
  /** As the browser does it when another tab is opened. */
  hide(): void;
  /** Answers what the owner is told. */
  loseContext(): Promise<string>;
}

const FRAME_RATE = 15;
const WIDTH = 640;
const HEIGHT = 480;
const COLORS = ["red", "lime", "blue", "white"];
/**
 * Centres of the four quarters as fractions of width and height, row by row: (0.25, 0.25), (0.75,
 * 0.25), (0.25, 0.75), (0.75, 0.75). This is the order of COLORS too, so colours read here can be
 * compared with that list directly.
 */
const CORNERS: readonly Place[] = [0.25, 0.75].flatMap((y) =>
  [0.25, 0.75].map((x): Place => [x, y]),
);

/**
 * Both are set by draw, and the other methods that look at the picture or the context use them
 * without a check, so draw has to finish first.
 */
let context: VideoContext;
let output: MediaStreamTrack;

const picturePage: PicturePage = {
  async draw(kind, source) {
    context = createContext(kind);
    const track = source === "camera" ? await openCamera() : paintColors();
    const destination = context.createVideoTrackDestination({ mirrorUpAndDown: true });
    context.createVideoTrackSource(track, "camera").connect(destination);
    if (!destination.videoTrack) throw new Error("nothing comes out of the graph");
    output = destination.videoTrack;
  },

  async readCorners() {
    const surface = createSurface(WIDTH, HEIGHT);
    // The first one may still be empty.
    await readPictures((picture, index) => {
      // Each picture covers the one before it. Indexes 0 and 1 ask for more and index 2 ends the
      // reading, so the third picture is the one whose corners are read.
      surface.drawImage(picture, 0, 0);
      return index < 2;
    });
    return readColors([surface.canvas], CORNERS) ?? [];
  },

  async countPictures(seconds) {
    const [width, height] = [WIDTH / 10, HEIGHT / 10];
    const surface = createSurface(width, height);
    // The key is the whole picture, shrunk to 64 by 48 and joined into a string. A repeated
    // picture adds nothing to the set, so a frozen track counts as 1 however many frames it
    // delivers.
    const seen = new Set<string>();
    const end = performance.now() + seconds * 1000;
    await readPictures((picture) => {
      surface.drawImage(picture, 0, 0, width, height);
      seen.add(surface.getImageData(0, 0, width, height).data.join());
      // The time is looked at only after a picture has come, so the count lasts until the first
      // picture past the end.
      return performance.now() < end;
    });
    return seen.size;
  },

  hide() {
    // An own property hides the getter that the document inherits. Defining it fires no event, so
    // the event follows by hand, and after the property, because listeners read the new value.
    Object.defineProperty(document, "hidden", { value: true });
    document.dispatchEvent(new Event("visibilitychange"));
  },

  loseContext() {
    const notice = new Promise<string>((resolve) => {
      // Listens before the context is taken away, so that the notice can't be missed.
      context.on("unavailable", ({ message }) => resolve(message));
    });
    context.webgl?.ctx?.getExtension("WEBGL_lose_context")?.loseContext();
    return notice;
  },
};
Object.assign(window, { picturePage });

function createContext(kind: ContextKind): VideoContext {
  const logger = loggerManager.createLogger({ id: "picture" });
  const options = { name: kind, logger, frameRate: FRAME_RATE };
  const created =
    kind === "webgl" ? new WebGLVideoContext(options) : new Canvas2dVideoContext(options);
  created.create();
  return created;
}

async function openCamera(): Promise<MediaStreamTrack> {
  const stream = await navigator.mediaDevices.getUserMedia({
    video: { width: WIDTH, height: HEIGHT, frameRate: FRAME_RATE },
  });
  return stream.getVideoTracks()[0];
}

function paintColors(): MediaStreamTrack {
  const canvas = Object.assign(document.createElement("canvas"), { width: WIDTH, height: HEIGHT });
  const surface = canvas.getContext("2d");
  const paint = () => {
    for (const [index, color] of COLORS.entries()) {
      // Index 2, blue, gives column 0 and row 1, and so fills 320 by 240 pixels from (0, 240).
      const [column, row] = [index % 2, Math.floor(index / 2)];
      surface!.fillStyle = color;
      surface!.fillRect((column * WIDTH) / 2, (row * HEIGHT) / 2, WIDTH / 2, HEIGHT / 2);
    }
  };
  // A captured canvas brings a new frame only when something is drawn on it, so the same colours
  // are painted again and again to keep the track going.
  setInterval(paint, 1000 / FRAME_RATE);
  return canvas.captureStream().getVideoTracks()[0];
}

function createSurface(width: number, height: number): OffscreenCanvasRenderingContext2D {
  return new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true })!;
}

/** Until the reader has seen enough. */
async function readPictures(wantsMore: (picture: VideoFrame, index: number) => boolean) {
  // Reads from a clone, because stopping it at the end must leave the output running for the next
  // reader.
  const track = output.clone() as MediaStreamVideoTrack;
  const reader = new MediaStreamTrackProcessor({ track }).readable.getReader();
  for (let index = 0; ; index++) {
    const { value: picture } = await reader.read();
    if (!picture) throw new Error("the track has ended");
    const isEnough = !wantsMore(picture, index);
    // Frames hold scarce memory, and a source may stall while they stay open. The callback must
    // therefore finish with the picture before it returns.
    picture.close();
    if (isEnough) break;
  }
  track.stop();
}
