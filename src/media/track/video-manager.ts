import { SMALL_MODE, type SmallMode } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { turnSize } from "../base/pictures.ts";
import { environment } from "../base/platform/environment.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import type { Room } from "../room/room.ts";
import type { LocalVideoTrack } from "./camera-track.ts";
import { VideoDecodeContext, type VideoDecodeOptions } from "./decoding/video-decode-context.ts";
import { FramePipelines } from "./frame-pipelines.ts";
import type { CameraGraph, CameraLook, CapturedPicture } from "./graph/camera-graph.ts";
import { logDrawing } from "./graph/drawing-log.ts";
import { EffectSettings } from "./graph/effect-settings.ts";
import type {
  BeautyParams,
  EffectModule,
  MaskRefiner,
  MatrixFunctions,
  VirtualBackgroundOptions,
} from "./graph/effect-contract.ts";
import type { SmallStream } from "./graph/small-stream.ts";
import type { WatermarkOptions, Watermarks } from "./graph/watermarks.ts";
import type { Track } from "./track.ts";

export type RenderMode = "auto" | "2d" | "webgl";

interface VideoManagerEvents {
  /** Whoever changes the camera's picture elsewhere may have another one to begin with. */
  "output-track-changed": [];
  /** The effects can't be drawn, or not any more. */
  error: [error: unknown];
}

/**
 * Decides what a room's pictures look like when they go out or are shown. The camera's picture goes
 * out as it was captured until there is something to draw: what draws is loaded only then. Whatever
 * is switched on or off, the old picture is sent until the new one is there.
 */
export class VideoManager extends FramePipelines<VideoManagerEvents> {
  private readonly log: ScopedLogger;
  private readonly effects = new EffectSettings();
  private camera: LocalVideoTrack | undefined;
  private screen: LocalVideoTrack | undefined;
  private readonly mixedCameras = new WeakSet<Track>();
  private isMirrored = false;
  private degrees = 0;
  private isScreenMixed = false;
  private wantedRenderMode: RenderMode = "auto";
  private watermarks: Watermarks | undefined;

  private graph: CameraGraph | undefined;
  private effectFailure: unknown;
  private smallStream: SmallStream | undefined;
  /** Made outside from the camera's picture, and sent in its place. */
  private arTrack: MediaStreamTrack | undefined;
  private running: Promise<void> | undefined;
  private upcoming: Promise<void> | undefined;

  constructor(room: Room) {
    super(room);
    this.log = room.getLogger().createChild({ id: "vm" });
  }

  get smallTrack(): MediaStreamTrack | undefined {
    return this.smallStream?.track;
  }

  get hasSmall(): boolean {
    return this.smallTrack !== undefined;
  }

  /** "api" leaves it to the sender to make the small picture from the big one. */
  get smallMode(): SmallMode {
    return this.room.smallMode;
  }

  get mirror(): boolean {
    return this.isMirrored;
  }

  set mirror(mirror: boolean) {
    if (mirror === this.isMirrored) return;

    this.isMirrored = mirror;
    this.refresh();
  }

  get rotation(): number {
    return this.degrees;
  }

  set rotation(degrees: number) {
    if (degrees === this.degrees) return;

    this.degrees = degrees;
    this.refresh();
  }

  /** Whether the camera is drawn over the shared screen. */
  get mixScreen(): boolean {
    return this.isScreenMixed;
  }

  set mixScreen(isMixed: boolean) {
    this.isScreenMixed = isMixed;
    this.refresh();
  }

  /** "auto" draws with WebGL exactly while there is a virtual background. */
  get renderMode(): RenderMode {
    return this.wantedRenderMode;
  }

  set renderMode(mode: RenderMode) {
    this.wantedRenderMode = mode;
    this.refresh();
  }

  /** Plug-ins load it before they ask for effects. */
  get Wasm(): EffectModule | undefined {
    return this.effects.Wasm;
  }

  set Wasm(module: EffectModule | undefined) {
    this.effects.Wasm = module;
  }

  async changeInput(track: Track): Promise<void> {
    const { isRemote, isScreen, strMediaType, mediaTrack } = track;
    this.log.info(`change ${isRemote ? "remote" : strMediaType} input`, mediaTrack?.label);
    if (!isRemote && !isScreen && !this.mixedCameras.has(track)) {
      this.camera = track as LocalVideoTrack;
      await this.update();
      return;
    }

    track.setOutputMediaStreamTrack(mediaTrack);
    if (isRemote || !isScreen) return;
    this.screen = track as LocalVideoTrack;
    if (this.isScreenMixed) this.refresh();
  }

  /** From now on the camera is only part of a mix: it goes there as it was captured. */
  leaveToMix(camera: Track): void {
    this.mixedCameras.add(camera);
    this.removeInput(camera);
    camera.setOutputMediaStreamTrack(camera.mediaTrack);
  }

  /** A camera that goes keeps its last output. */
  removeInput(track: Track): void {
    if (track === this.screen) this.screen = undefined;
    else if (track === this.camera) this.camera = undefined;
    else return;
    this.refresh();
  }

  /** Settles once others see what was changed before the call. Further calls in the same turn share the work. */
  update(): Promise<void> {
    this.upcoming ??= this.runUpdate();
    return this.upcoming;
  }

  /** Settles once others see it. */
  async setWatermark(options: WatermarkOptions): Promise<void> {
    const { Watermarks } = await import("./graph/watermarks.ts");
    this.watermarks ??= new Watermarks();
    await this.watermarks.set(options);
    this.log.info("set watermark", options.type);
    try {
      await this.update();
    } catch (error) {
      // It must not turn up later, when nobody expects it any more.
      this.watermarks.delete(options.type);
      throw error;
    }
  }

  async deleteWatermark(type?: string): Promise<void> {
    if (!this.watermarks?.delete(type)) return;

    this.log.info("delete watermark", type);
    await this.update();
  }

  initVirtualBackground(
    onAbort: (error: unknown) => void,
    mat4: MatrixFunctions,
    postProcessing: MaskRefiner,
  ): void {
    this.effects.setTools(onAbort, mat4, postProcessing);
  }

  /** Nothing brings the real background back. Settles once others see the change. */
  async setVirtualBackground(options?: VirtualBackgroundOptions): Promise<void> {
    if (options && this.wantedRenderMode === "2d")
      throw new Error("not support virtual background in 2d mode");

    if (options) await this.effects.setBackground(options);
    else this.effects.removeBackground();
    this.log.info(`${options ? "start" : "stop"} virtual background`, options?.type);
    await this.update();
    if (!options || !this.camera?.mediaTrack || this.graph?.kind === "webgl") return;

    throw new CoreRtcError({
      code: CoreErrorCode.INVALID_OPERATION,
      message: `webgl context create failed, ${String(this.effectFailure)}`,
    });
  }

  async setBeautyParams(params: BeautyParams): Promise<void> {
    this.effects.beautyParams = params;
    this.refresh();
  }

  async stopBeauty(): Promise<void> {
    this.effects.beautyParams = undefined;
    this.refresh();
  }

  /** Sends the track of an effect from elsewhere in place of the camera's. Settles once others see it. */
  async enableAr(track: MediaStreamTrack): Promise<void> {
    this.arTrack = track;
    await this.update();
  }

  async disableAr(): Promise<void> {
    this.arTrack?.stop();
    this.arTrack = undefined;
    await this.update();
  }

  /** For plug-ins that decode what the browser can't. */
  createDecodeContext(options: VideoDecodeOptions): VideoDecodeContext {
    return new VideoDecodeContext(options);
  }

  destroy(): void {
    this.camera = undefined;
    this.screen = undefined;
    void this.update()
      .catch(() => {})
      .finally(() => this.closeSmallStream());
  }

  /** For callers that can't wait. A failure is in the log. */
  private refresh(): void {
    this.update().catch(() => {});
  }

  private async runUpdate(): Promise<void> {
    await Promise.allSettled([this.running]);
    this.upcoming = undefined;
    this.running = this.redraw();
    try {
      await this.running;
    } catch (error) {
      this.log.error("update failed", error);
      throw error;
    }
  }

  private async redraw(): Promise<void> {
    const { camera, graph: previous } = this;
    const look = camera && this.describeLook(camera);
    if (!look) {
      this.graph = undefined;
      previous?.close();
      this.smallStream?.pause();
      return;
    }

    this.graph = await this.draw(camera, look);
    await this.setOutput(camera, look);
    if (previous !== this.graph) previous?.close();
  }

  private describeLook(camera: LocalVideoTrack): CameraLook | undefined {
    const picture = describePicture(camera);
    if (!picture) return undefined;

    return {
      camera: picture,
      frameRate: camera.profile.frameRate,
      mirror: this.isMirrored,
      rotation: this.degrees,
      watermark: this.watermarks?.compose(turnSize(picture, this.degrees)),
      screen: this.isScreenMixed && this.screen ? describePicture(this.screen) : undefined,
      effects: this.effects.areDrawn(this.wantedRenderMode) ? this.effects.describe() : undefined,
    };
  }

  /** In Safari every camera is drawn. */
  private isDrawingNeeded({ mirror, rotation, watermark, screen }: CameraLook): boolean {
    return environment.IS_SAFARI || mirror || rotation !== 0 || Boolean(watermark ?? screen);
  }

  private async draw(camera: LocalVideoTrack, look: CameraLook): Promise<CameraGraph | undefined> {
    if (look.effects) {
      try {
        return await this.drawWith("webgl", look, () => this.createEffectGraph(look));
      } catch (error) {
        // Whoever changes a background must not be seen without any.
        if (this.graph?.kind === "webgl" && this.graph.isAvailable) throw error;
        this.log.warn("effects can't be drawn", error);
        this.effectFailure = error;
        this.emit("error", error);
        // A camera may come back long after its room was hidden.
        this.effects.onBackgroundLost?.(error);
      }
    }
    if (!this.isDrawingNeeded(look)) return undefined;
    return this.drawWith("2d", look, () => this.createPlainGraph(camera, look));
  }

  private async drawWith(
    kind: CameraGraph["kind"],
    look: CameraLook,
    create: () => Promise<CameraGraph>,
  ): Promise<CameraGraph> {
    const present = this.graph?.kind === kind && this.graph.isAvailable ? this.graph : undefined;
    const graph = present ?? (await create());
    try {
      await graph.show(look);
    } catch (error) {
      if (graph !== present) graph.close();
      throw error;
    }
    if (graph !== present) logDrawing(this.log, graph);
    return graph;
  }

  private async createPlainGraph(camera: LocalVideoTrack, look: CameraLook): Promise<CameraGraph> {
    const { PlainCameraGraph } = await import("./graph/plain-camera-graph.ts");
    return new PlainCameraGraph(this.log, look.frameRate, (picture) =>
      camera.emit("render", picture),
    );
  }

  private async createEffectGraph({ frameRate }: CameraLook): Promise<CameraGraph> {
    const { EffectCameraGraph } = await import("./graph/effect-camera-graph.ts");
    return new EffectCameraGraph(this.log, frameRate, (error) => {
      this.log.warn("video context unavailable", error);
      this.emit("error", error);
      this.effects.onBackgroundLost?.(error);
      // One that never came up is given up by whoever opens it.
      if (this.graph?.kind === "webgl") this.refresh();
    });
  }

  private async setOutput(camera: LocalVideoTrack, look: CameraLook): Promise<void> {
    // It may have gone meanwhile, and what it left behind is closed next.
    if (camera !== this.camera) return;

    if (this.arTrack) this.emit("output-track-changed");
    const { canvas, videoTrack } = this.arTrack ? { videoTrack: this.arTrack } : (this.graph ?? {});
    const output = videoTrack ?? look.camera.track;
    this.log.info("set main output", output.label);
    if (environment.IS_SAFARI) camera.player.setCanvas(canvas ?? null);
    camera.setOutputMediaStreamTrack(output);
    await camera.replacement;
    try {
      await this.showSmallStream(camera, look);
    } catch (error) {
      this.log.warn("the small picture can't be drawn", error);
    }
  }

  /** It shows what the big one shows. */
  private async showSmallStream({ small }: LocalVideoTrack, { camera }: CameraLook): Promise<void> {
    if (!small || this.smallMode !== SMALL_MODE.CANVAS) {
      this.closeSmallStream();
      return;
    }

    const { SmallStream } = await import("./graph/small-stream.ts");
    this.smallStream ??= new SmallStream(this.log, small);
    await this.smallStream.show(this.arTrack ?? this.graph?.canvas ?? camera.track, small);
  }

  private closeSmallStream(): void {
    this.smallStream?.close();
    this.smallStream = undefined;
  }
}

function describePicture({ mediaTrack, settings }: LocalVideoTrack): CapturedPicture | undefined {
  const { width, height } = settings;
  return mediaTrack ? { track: mediaTrack, width, height } : undefined;
}
