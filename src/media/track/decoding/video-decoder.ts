/*
 * Sets the contract for a video decoder that a plug-in brings, and picks the counter for its
 * outcome. Encoded pictures go in through `decode`, and decoded ones come back through the
 * `videoFrame` event, either as the browser's own `VideoFrame` or as three separate planes.
 * Failures arrive as `error` events.
 */
import { DecoderKVKey } from "../../base/reports/counter-keys.ts";
import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";

export type DecoderType = "webCodecs" | "wasm";
export type Renderer = "webgl" | "videoFrame" | "2d";

export interface YuvPicture {
  y: Uint8Array;
  u: Uint8Array;
  v: Uint8Array;
  timestamp: number;
}

export type DecodedPicture = VideoFrame | YuvPicture;
export type EncodedPicture = Pick<EncodedFrame, "data" | "timestamp"> & { type: string };

interface VideoDecoderEvents {
  videoFrame: DecodedPicture;
  error: unknown;
  videoCodecInfo: { width: number; height: number };
}

/** What a plug-in brings for pictures that the browser can't decode. */
export interface PluginVideoDecoder {
  /** "configured" once it takes pictures. */
  readonly state: string;
  on<Name extends keyof VideoDecoderEvents>(
    event: Name,
    listener: (news: VideoDecoderEvents[Name]) => void,
  ): void;
  initialize(videoElement?: HTMLVideoElement): Promise<void>;
  configure(config: VideoDecoderConfig): void;
  decode(picture: EncodedPicture): void;
  close(): void;
}

export interface WasmOption {
  /** Whether pictures come with brightness and colours apart. */
  yuvMode: boolean;
  wasmPath?: string;
  workerMode?: boolean;
  canvas?: HTMLCanvasElement;
}

/** Where the outcome of such a decoder is counted. */
export function decoderStatKey(type: DecoderType, renderer: Renderer): number {
  // WebCodecs has no counter of its own for WebGL: with "webgl" as with "2d" the outcome is
  // counted under `DOWNGRADE_WEBCODECS_2D`.
  if (type === "webCodecs") {
    return renderer === "videoFrame"
      ? DecoderKVKey.DOWNGRADE_WEBCODECS_VIDEO
      : DecoderKVKey.DOWNGRADE_WEBCODECS_2D;
  }
  // The types rule this out, but they aren't checked at run time. Without the throw, an unknown
  // type would be counted as WASM.
  if (type !== "wasm") throw new Error("decoder type not supported");
  if (renderer === "webgl") return DecoderKVKey.DOWNGRADE_WASM_WEGBL;
  return renderer === "videoFrame"
    ? DecoderKVKey.DOWNGRADE_WASM_VIDEO
    : DecoderKVKey.DOWNGRADE_WASM_2D;
}
