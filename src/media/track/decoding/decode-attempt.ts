/*
 * Runs a single decoder from creation to release and connects it with an output that shows its
 * pictures. run() creates and initializes the decoder, configures it, then makes the output and,
 * if that has a track, puts it in as the remote track's input. Encoded pictures go in through
 * decode(), and decoded ones come back by event and are shown if the settings' handler agrees.
 * Errors go through fail() to the owner, who is expected to call close(), and close() gives the
 * received track back.
 */
import type { RemoteVideoTrack } from "../remote-video-track.ts";
import type { PictureOutput } from "./picture-output.ts";
import type {
  DecodedPicture,
  DecoderType,
  EncodedPicture,
  PluginVideoDecoder,
  Renderer,
  WasmOption,
} from "./video-decoder.ts";

export interface AttemptSettings {
  readonly track: RemoteVideoTrack;
  readonly type: DecoderType;
  readonly renderer: Renderer;
  readonly config: VideoDecoderConfig;
  readonly wasmOption: WasmOption;
  readonly videoElement?: HTMLVideoElement;
  createDecoder(type: DecoderType, option?: WasmOption): PluginVideoDecoder;
  /** Answers whether the picture is to be shown. */
  handlePicture(picture: DecodedPicture): boolean;
  handleFailure(code: number): void;
}

/** The applications that listen know these numbers. */
const FAILURES = {
  webCodecs: { setup: 2, decoding: 4 },
  wasm: { setup: 6, decoding: 8 },
};
const CONTEXT_LOST = 7;
const NOT_DRAWN = 11;

/** One decoder at work for a track. When it ends, the track shows again what it showed before. */
export class DecodeAttempt {
  /** What comes from the connection, and is the track's input again in the end. */
  private receivedTrack: MediaStreamTrack | null;
  private readonly failures: { setup: number; decoding: number };
  private decoder: PluginVideoDecoder | undefined;
  private output: PictureOutput | undefined;
  private isOver = false;

  constructor(private readonly settings: AttemptSettings) {
    this.receivedTrack = settings.track.mediaTrack;
    this.failures = FAILURES[settings.type];
  }

  /**
   * Both are needed: a configured decoder without an output would have nowhere to show its
   * pictures.
   */
  get isReady(): boolean {
    return this.output !== undefined && this.decoder?.state === "configured";
  }

  decode(picture: EncodedPicture): void {
    this.decoder?.decode(picture);
  }

  /**
   * Doesn't end the attempt by itself: `isOver` is set in close(), which the owner calls from
   * handleFailure. From then on further errors of the same decoder are ignored.
   */
  fail(code: number, error?: unknown): void {
    if (this.isOver) return;

    this.settings.track.log.error(`video decoder failed with ${code}`, error);
    this.settings.handleFailure(code);
  }

  async run(): Promise<void> {
    const { track, type, renderer, wasmOption, videoElement, config } = this.settings;
    track.on("input-media-track-changed", this.handleInput, this);
    track.log.info(`decoder type: ${type} renderer: ${renderer}`);
    try {
      const decoder = this.settings.createDecoder(type, type === "wasm" ? wasmOption : undefined);
      this.decoder = decoder;
      decoder.on("videoFrame", (picture) => this.handlePicture(picture));
      decoder.on("error", (error) => this.fail(this.failures.decoding, error));
      decoder.on("videoCodecInfo", ({ width, height }) => this.output?.resize?.(width, height));
      await decoder.initialize(videoElement);
      const { createPictureOutput } = await import("./picture-output.ts");
      // close() may have run during the awaits above and closed the decoder, which must not be
      // configured after that.
      if (this.isOver) return;

      decoder.configure(config);
      this.output = createPictureOutput(renderer, track, (error) => this.fail(CONTEXT_LOST, error));
      if (this.output.track) await track.setInputMediaStreamTrack(this.output.track);
      // If configure() reports an error at once, close() runs before there is an output to
      // release. The one made since then is released here; if close() has already done so, this
      // does nothing.
      if (this.isOver) await this.releaseOutput();
    } catch (error) {
      this.fail(this.failures.setup, error);
    }
  }

  async close(): Promise<void> {
    if (this.isOver) return;

    this.isOver = true;
    this.settings.track.off("input-media-track-changed", this.handleInput, this);
    // One that has failed may be closed already.
    if (this.decoder?.state !== "closed") this.decoder?.close();
    await this.releaseOutput();
  }

  private async releaseOutput(): Promise<void> {
    const { output, receivedTrack } = this;
    const { track } = this.settings;
    // Cleared before the await, so that a second call finds nothing to do and isReady is false at
    // once.
    this.output = undefined;
    if (!output) return;

    if (receivedTrack) {
      track.player.setCanvas(null);
      await track.setInputMediaStreamTrack(receivedTrack);
    }
    // Comes last, so that the track's input is no longer the output's own track when that one is
    // stopped.
    output.close();
  }

  /** A new connection brings a new track: it must not take the place of the decoded pictures. */
  private handleInput(input?: MediaStreamTrack | null): void {
    const decodedTrack = this.output?.track;
    // Setting the decoded track as input can come back here as an event. It must not be remembered
    // as the received one.
    if (input === decodedTrack) return;

    this.receivedTrack = input ?? null;
    if (input && decodedTrack) void this.settings.track.setInputMediaStreamTrack(decodedTrack);
  }

  private handlePicture(picture: DecodedPicture): void {
    // Once the attempt is over the owner isn't asked any more. A picture that isn't shown is
    // closed here if it can be; plain YUV planes have no close().
    const isShown = !this.isOver && this.settings.handlePicture(picture);
    try {
      if (isShown) this.output?.show(picture);
      else if ("close" in picture) picture.close();
    } catch (error) {
      this.fail(NOT_DRAWN, error);
    }
  }
}
