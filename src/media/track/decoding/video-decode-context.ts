/*
 * Takes encoded frames of a remote video track and has them decoded by one DecodeAttempt at a
 * time, replacing it when it fails. decode() checks the start code, keeps frames until the attempt
 * is ready, then passes on those that DecodeEffort wants. Decoded pictures come back through
 * handlePicture(), which counts them, adjusts the effort and decides about drawing. A failure
 * leads either to the same decoder again, if it has worked, or to the next fallback, until the
 * retries are used up. Each change of state is reported to the track.
 */
import { VideoDecoderDowngradeState } from "../../base/enums.ts";
import { isMediaStreamTrackProcessorSupported } from "../../base/platform/features.ts";
import { DecoderKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";
import type { RemoteVideoTrack } from "../remote-video-track.ts";
import { DecodeAttempt, type AttemptSettings } from "./decode-attempt.ts";
import { DecodeEffort } from "./decode-effort.ts";
import {
  decoderStatKey,
  type DecodedPicture,
  type DecoderType,
  type EncodedPicture,
  type Renderer,
} from "./video-decoder.ts";

export interface VideoDecodeOptions extends Pick<
  AttemptSettings,
  "track" | "createDecoder" | "config" | "videoElement"
> {
  /** "auto" lets the service's advice decide. */
  type: "auto" | DecoderType;
  /** That advice: "wasm", "wasm_2d" or "wasm_video", and WebCodecs otherwise. */
  fallback?: string;
  renderer?: Renderer;
  wasmPath?: string;
  workerMode?: boolean;
  canvas?: HTMLCanvasElement;
}

const { INITIALIZED, STARTING, STARTED, FAILED } = VideoDecoderDowngradeState;
const MAX_RETRIES = 5;
/**
 * Each of these also implies the wasm decoder: with "auto", the advice "wasm_2d" gives type "wasm"
 * and renderer "2d". Advice not listed here gives "webCodecs".
 */
const ADVISED_RENDERERS = new Map<string, Renderer>([
  ["wasm", "webgl"],
  ["wasm_2d", "2d"],
  ["wasm_video", "videoFrame"],
]);

const START_CODE = [0, 0, 0, 1];
/** The low bits of the byte behind the start code tell what a frame begins with. */
const UNIT_TYPE_BITS = 0x1f;
const KEY_UNIT_TYPES = [5, 7];

/**
 * Decodes a remote picture that the browser can't: with the decoder of a plug-in, and when that fails with
 * the next one, or drawn in another way. A slow machine decodes less. Only plug-ins make one (`VideoManager.createDecodeContext`).
 */
export class VideoDecodeContext {
  private static nextId = 0;

  readonly id = VideoDecodeContext.nextId++;
  readonly track: RemoteVideoTrack;
  type: DecoderType = "wasm";
  renderer: Renderer = "2d";
  /** The one that has decoded something, and is worth another try. */
  goodType: DecoderType | undefined;
  failedReason: number | undefined;

  private readonly effort: DecodeEffort;
  private state: VideoDecoderDowngradeState = INITIALIZED;
  private attempt: DecodeAttempt | undefined;
  private retryCount = 0;
  private isClosed = false;

  private waitFirstKeyFrame = true;
  private framesBeforeConfigure: EncodedPicture[] = [];
  private positionInGroup = 0;
  private groupLength = 0;
  private lastTimestamp = 0;
  private decodeFrameCount = 0;
  private decodedFrameCount = 0;

  constructor(private readonly options: VideoDecodeOptions) {
    const { track, type, fallback = "", renderer = "2d" } = options;
    this.track = track;
    this.effort = new DecodeEffort(track.log);
    const advised = type === "auto" ? ADVISED_RENDERERS.get(fallback) : undefined;
    if (type !== "auto") this.type = type;
    else this.type = advised ? "wasm" : "webCodecs";
    this.changeRenderer(advised ?? renderer);
    // Must stay last: the attempt can fail before start() returns, and handling that failure reads
    // the type and the renderer.
    this.start();
  }

  /**
   * `retryCount` counts the fallbacks so far, not the starts. A decoder that has worked is started
   * again with the same count.
   */
  start(retryCount = 0): void {
    this.retryCount = retryCount;
    this.waitFirstKeyFrame = true;
    this.changeState(STARTING);
    const { type, renderer, track } = this;
    const { createDecoder, config, videoElement, wasmPath, workerMode, canvas } = this.options;
    const yuvMode = renderer === "webgl";
    // Belongs to this attempt alone, unlike `goodType`, which outlives it. An attempt that fails
    // before its first picture clears `goodType`, so the next failure handling moves on to a
    // fallback.
    let hasDecoded = false;
    this.attempt = new DecodeAttempt({
      track,
      type,
      renderer,
      createDecoder,
      config,
      videoElement,
      wasmOption: { yuvMode, wasmPath, workerMode, canvas },
      handlePicture: (picture) => {
        if (!hasDecoded) this.handleFirstPicture();
        hasDecoded = true;
        return this.handlePicture(picture);
      },
      handleFailure: (code) => {
        if (!hasDecoded) this.goodType = undefined;
        void this.handleFailure(code);
      },
    });
    // `attempt` is assigned before run() is called, because createDecoder may throw at once and
    // handleFailure() then needs to find the attempt there.
    void this.attempt.run();
  }

  /** Answers the frame when the browser's own decoder shall have it. */
  decode(frame: EncodedFrame & { type?: string }): EncodedFrame | undefined {
    // The order matters: after close() the browser gets its frames back, whereas after the last
    // failure they are swallowed until mock() starts anew.
    if (this.isClosed) return frame;
    if (this.failedReason !== undefined) return undefined;

    const start = [...new Uint8Array(frame.data, 0, Math.min(5, frame.data.byteLength))];
    if (start.length < 5 || START_CODE.some((byte, index) => byte !== start[index])) {
      // Set before close(), which would otherwise count the closing as a success.
      this.changeState(FAILED);
      this.close(`not h26x frame ${start.join()}`);
      return frame;
    }

    const isKeyFrame = KEY_UNIT_TYPES.includes(start[4] & UNIT_TYPE_BITS);
    const { data, timestamp, type = isKeyFrame ? "key" : "delta" } = frame;
    if (!this.attempt?.isReady) {
      // Decoding can begin at the newest key frame, so what was kept before it is dropped. For key
      // 1, delta 2, key 3, delta 4 only 3 and 4 remain.
      if (isKeyFrame) this.framesBeforeConfigure = [];
      // The browser takes the bytes away with the frame.
      this.framesBeforeConfigure.push({ data: data.slice(0), timestamp, type });
      return frame;
    }

    // The kept pictures go first, because a delta frame builds on those before it. splice(0)
    // empties the list at the same time, so none is decoded twice.
    for (const early of this.framesBeforeConfigure.splice(0)) this.decodePicture(early);
    this.decodePicture({ data, timestamp, type });
    return undefined;
  }

  /** Lets the decoder fail, to see what happens then. After the last failure it begins anew. */
  mock(code: number): void {
    if (this.isClosed) return;
    if (this.attempt) {
      this.attempt.fail(code, new Error("mocked"));
      return;
    }
    this.failedReason = undefined;
    this.start();
  }

  close(reason: string): void {
    if (this.isClosed) return;

    this.isClosed = true;
    this.track.log.warn(`${this.id} video decoder closed: ${reason}`);
    this.framesBeforeConfigure = [];
    // Without an attempt at work, as after the last failure, there is nothing to close and no
    // success to count.
    if (!this.attempt) return;

    void this.attempt.close();
    this.attempt = undefined;
    if (this.state === FAILED) return;

    kvStatManager.addSuccessEvent({ key: decoderStatKey(this.type, this.renderer) });
    kvStatManager.addSuccessEvent({ key: DecoderKVKey.DOWNGRADE_RESULT });
  }

  /** Not every browser can make a track out of single pictures. */
  changeRenderer(renderer: Renderer): void {
    const isPossible = renderer !== "videoFrame" || isMediaStreamTrackProcessorSupported();
    this.renderer = isPossible ? renderer : "2d";
  }

  private decodePicture(picture: EncodedPicture): void {
    const isKeyFrame = isKeyPicture(picture);
    // Read before the position is reset, so it holds the last position of the group that has
    // ended. After a group of 30 pictures it is 29, and at effort level 2 positions 0 to 14 of the
    // next one are decoded.
    if (isKeyFrame) this.groupLength = this.positionInGroup;
    this.positionInGroup = isKeyFrame ? 0 : this.positionInGroup + 1;
    // A newly started decoder has no earlier picture to build on, so delta frames are dropped
    // until a key frame comes.
    if (this.waitFirstKeyFrame && !isKeyFrame) return;

    this.waitFirstKeyFrame = false;
    if (!this.effort.isWanted(this.positionInGroup, this.groupLength)) return;

    // Counted only for pictures that are really given to the decoder. Those skipped above would
    // otherwise look like a backlog.
    this.decodeFrameCount++;
    this.lastTimestamp = picture.timestamp;
    this.attempt?.decode(picture);
  }

  private handleFirstPicture(): void {
    this.track.player.handlePlaying("canvas");
    this.goodType = this.type;
    this.changeState(STARTED);
  }

  private handlePicture({ timestamp }: DecodedPicture): boolean {
    const { effort, type, track } = this;
    this.decodedFrameCount++;
    track.stat.framesDecoded++;
    // The last check time begins at 0, so the first decoded picture already brings a check. After
    // that they are more than five seconds apart.
    if (effort.isCheckDue) {
      if (type === "wasm") effort.checkDowngradeByTimestampDiff(this.lastTimestamp, timestamp ?? 0);
      else effort.checkDowngradeByFrameDiff(this.decodeFrameCount, this.decodedFrameCount);
    }
    const isEverySecond = this.renderer === "webgl" && effort.level === 1;
    // At level 1 with WebGL only even counts are drawn: of pictures 1 to 4, the second and the
    // fourth. All of them are still decoded and counted.
    return !isEverySecond || this.decodedFrameCount % 2 === 0;
  }

  private async handleFailure(code: number): Promise<void> {
    const { attempt, retryCount } = this;
    // Cleared before the await, so that frames arriving while the old decoder closes are kept for
    // the next one instead of being given to it.
    this.attempt = undefined;
    kvStatManager.addFailedEvent({ key: decoderStatKey(this.type, this.renderer), error: code });
    await attempt?.close();
    // close() may have been called during the await. Starting again would then leave a decoder
    // that nobody closes.
    if (this.isClosed) return;

    // Tested before `goodType`, so with the count at 5 even a decoder that has worked isn't
    // started again.
    if (retryCount >= MAX_RETRIES) {
      // Set before changeState(), which passes it to the track as the reason.
      this.failedReason = code;
      this.changeState(FAILED);
      kvStatManager.addFailedEvent({ key: DecoderKVKey.DOWNGRADE_RESULT, error: code });
    } else if (this.goodType) {
      this.start(retryCount);
    } else {
      this.fallBack();
      this.start(retryCount + 1);
    }
  }

  /**
   * From "webCodecs" the way leads to wasm with WebGL, then to wasm with "videoFrame", or "2d"
   * where the browser can't do that. After this nothing changes, and the remaining retries repeat
   * the same pair.
   */
  private fallBack(): void {
    if (this.type === "webCodecs") {
      this.type = "wasm";
      this.changeRenderer("webgl");
    } else if (this.renderer === "webgl") {
      this.changeRenderer("videoFrame");
    }
  }

  private changeState(state: VideoDecoderDowngradeState): void {
    const { type, renderer, failedReason: reason, state: prevState } = this;
    // Starting again while still STARTING is not reported, so the track hears of a row of failed
    // attempts only once.
    if (state === prevState) return;

    this.state = state;
    this.track.onDecodeDowngradeStateChanged({ type, renderer, reason, prevState, state });
  }
}

/**
 * Looks at the bytes and not at `type`, which the frame may have brought along. The view needs at
 * least five bytes, which decode() has checked.
 */
function isKeyPicture({ data }: EncodedPicture): boolean {
  const [unit] = new Uint8Array(data, START_CODE.length, 1);
  return KEY_UNIT_TYPES.includes(unit & UNIT_TYPE_BITS);
}
