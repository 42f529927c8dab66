/*
 * Builds the place where decoded pictures are shown, one kind for each renderer. The WebGL and 2D
 * outputs draw through a graph context whose canvas is given to the player, while the third writes
 * the pictures into a generated track that the caller must set as the remote track's input. The
 * caller passes each picture to show() and ends with close(), which destroys the context or stops
 * the track.
 */
import { VideoPlayerMode } from "../../base/enums.ts";
import { Canvas2dVideoContext } from "../graph/canvas-2d-context.ts";
import type { VideoContext } from "../graph/video-context.ts";
import { VideoDestinationNode } from "../graph/video-destination.ts";
import { WebGLVideoContext } from "../graph/webgl-context.ts";
import { YuvSourceNode } from "../graph/yuv-source.ts";
import type { RemoteVideoTrack } from "../remote-video-track.ts";
import type { DecodedPicture, Renderer, YuvPicture } from "./video-decoder.ts";

/** Where decoded pictures go. */
export interface PictureOutput {
  /** To be the remote track's input, where the pictures become a track again. */
  readonly track?: MediaStreamTrack;
  show(picture: DecodedPicture): void;
  resize?(width: number, height: number): void;
  close(): void;
}

const FRAME_RATE = 15;

/** `onLost` is told when the output has ended by itself. */
export function createPictureOutput(
  renderer: Renderer,
  track: RemoteVideoTrack,
  onLost: (error: unknown) => void,
): PictureOutput {
  // Only the WebGL output can report its loss through `onLost`. Whatever is neither "webgl" nor
  // "videoFrame" is drawn on a 2D canvas.
  if (renderer === "webgl") return createWebGLOutput(track, onLost);
  return renderer === "videoFrame" ? createTrackOutput(track) : createCanvasOutput(track);
}

function createWebGLOutput(
  track: RemoteVideoTrack,
  onLost: (error: unknown) => void,
): PictureOutput {
  const context = new WebGLVideoContext(describeContext(track));
  context.create();
  context.on("unavailable", onLost);
  const source = new YuvSourceNode(context);
  showCanvas(track, context);
  return {
    show(picture) {
      // The cast holds because a wasm decoder is asked for separate planes (`yuvMode`) when the
      // renderer is "webgl". The other outputs take a whole frame instead.
      const { y, u, v } = picture as YuvPicture;
      Object.assign(source, { Y: y, U: u, V: v });
      source.render();
    },
    resize: (width, height) => source.resize(width, height),
    close: () => context.destroy(),
  };
}

function createTrackOutput(track: RemoteVideoTrack): PictureOutput {
  const generated = new MediaStreamTrackGenerator({ kind: "video" });
  const writer = generated.writable.getWriter();
  // Takes away a canvas that an earlier output may have left with the player, since these pictures
  // reach it as a track.
  track.player.setCanvas(null);
  return {
    track: generated,
    show(picture) {
      // One that comes too late for the track is of no use to anybody.
      writer.write(picture as VideoFrame).catch(() => (picture as VideoFrame).close());
    },
    close: () => generated.stop(),
  };
}

function createCanvasOutput(track: RemoteVideoTrack): PictureOutput {
  const context = new Canvas2dVideoContext(describeContext(track));
  context.create({ alpha: false });
  const source = context.createVideoImageSource(undefined);
  source.connect(new VideoDestinationNode(context, { name: "remotePlayer" }));
  showCanvas(track, context);
  return {
    show(picture) {
      // An error thrown while drawing isn't caught here: DecodeAttempt catches it around show()
      // and fails with code 11.
      source.image = picture as VideoFrame;
      source.update();
    },
    close: () => context.destroy(),
  };
}

function describeContext({ userId, log }: RemoteVideoTrack) {
  return { name: userId, logger: log, frameRate: FRAME_RATE };
}

function showCanvas({ player }: RemoteVideoTrack, { canvas }: VideoContext): void {
  // A context without a canvas leaves the player as it was.
  if (canvas) player.setCanvas(canvas, VideoPlayerMode.CANVAS_WITHOUT_ELEMENT);
}
