import { isRotate90Or270 } from "../../base/pictures.ts";
import { environment } from "../../base/platform/environment.ts";
import type {
  PersonFinder,
  PersonResult,
} from "../../plugins/run-time-modules/vision/person-finder.ts";
import type { VisionTaskRegistry } from "../../plugins/run-time-modules/vision/vision-task-registry.ts";
import {
  BackgroundMode,
  type EffectOptions,
  type EffectProgram,
  type MaskRefiner,
} from "./effect-contract.ts";
import { FaceCentering } from "./face-centering.ts";
import { createGraphError, GraphFailure } from "./graph-error.ts";
import { VideoTrackSourceNode } from "./track-source.ts";
import type { WebGLVideoContext } from "./webgl-context.ts";

/** Where the effect program finds its pictures. The camera's is in unit 0. */
const TEXTURE_UNITS = { mask: 1, bg: 2, waterMark: 3 };

const DEPLOY_ASSETS = "Please deploy the media client's assets again.";

/**
 * Plays the camera and draws it with all effects on the context's canvas. Each frame gets its own mask of the person,
 * and before the first one everything is drawn as background: so nobody sees the real room.
 */
export class VirtualBackgroundNode extends VideoTrackSourceNode {
  /** Settles with the first frame that has a person in front of the new background, or when there will be none. */
  readonly predictReady: Promise<void>;

  private settleReady = () => {};
  private readonly mode: BackgroundMode;
  private effects: EffectProgram | undefined;
  private backgroundTexture: WebGLTexture | undefined;
  private waterMarkTexture: WebGLTexture | undefined;
  private maskRefiner: MaskRefiner | undefined;
  private registry: VisionTaskRegistry | undefined;
  private personFinder: PersonFinder | undefined;
  private faceCentering: FaceCentering | undefined;
  private hasMask = false;
  /** Drawing and vision read the same copy of each frame, since browsers are slow to hand out those of videos. */
  private readonly frame = Object.assign(document.createElement("canvas"), {
    width: 0,
    height: 0,
  });
  private readonly frameContext = this.frame.getContext("2d");

  constructor(
    context: WebGLVideoContext,
    private readonly options: EffectOptions,
  ) {
    const { input, width, height, bg } = options;
    super(context, input, { playerId: "vb", name: "vb", width, height });
    this.mode = findMode(bg);
    this.predictReady = new Promise((resolve) => {
      this.settleReady = resolve;
    });
    if (this.state === "closed") this.settleReady();
    else void this.initialize();
  }

  /** Draws on the canvas itself, so there is never a frame for the next node. */
  override render(): boolean {
    const { registry, player } = this;
    const video = player.element;
    this.tryVideoFrameCallback();
    // Browsers tell of no new frame while the page is hidden, and a camera may be turned on then too.
    const isShowing = video && video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA;
    if (!this.program || !player.isPlaying || !isShowing) return false;

    this.takeFrame(video);
    if (registry && this.personFinder) this.tryToFindPerson(registry, this.personFinder);
    if (!this.hasMask) this.drawEffects();
    registry?.resetHashResults();
    return false;
  }

  override close(): void {
    const { backgroundTexture, waterMarkTexture } = this;
    const { ctx } = this.context.webgl ?? {};
    super.close();
    ctx?.deleteTexture(backgroundTexture ?? null);
    ctx?.deleteTexture(waterMarkTexture ?? null);
    this.maskRefiner?.close();
    this.effects?.close();
    // Whoever waits for the first mask would wait for ever.
    this.settleReady();
  }

  private async initialize(): Promise<void> {
    try {
      this.prepareEffects();
      if (this.mode === BackgroundMode.AS_IT_IS) this.settleReady();
      else await this.prepareVision();
    } catch (error) {
      // By then the context may draw something else.
      if (this.state === "closed") return;

      const reason = (error as Error | undefined)?.message ?? String(error);
      const message = `init vb node error ${reason}`;
      this.context.destroy(createGraphError(GraphFailure.EFFECT_NOT_CREATED, message));
    }
  }

  private prepareEffects(): void {
    const { gl, mode, options } = this;
    const { Wasm, bg, waterMark, beautyParams, color } = options;
    if (!Wasm) throw new Error("the effect module isn't loaded");

    const effects = new Wasm.AllIn1(gl);
    this.effects = effects;
    const { blurRadius, mirror, rotation, width, height } = options;
    Object.assign(effects, { blurRadius, mirror, rotation, vbMode: mode });
    if (waterMark)
      effects.setWaterMark(waterMark.x, waterMark.y, waterMark.width, waterMark.height);
    if (beautyParams) {
      const { beauty, brightness, ruddy } = beautyParams;
      effects.setBeauty(beauty, brightness, ruddy, width, height);
    }

    this.program = effects.init();
    this.useProgram();
    if (bg instanceof HTMLImageElement) this.backgroundTexture = this.createTexture(bg);
    if (waterMark) this.waterMarkTexture = this.createTexture(waterMark.image);
    for (const [name, unit] of Object.entries(TEXTURE_UNITS))
      gl.uniform1i(this.findUniform(name), unit);
    this.useTexture();
    if (mode === BackgroundMode.BLUR)
      gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR_MIPMAP_NEAREST);
    gl.uniform3fv(this.findUniform("u_color"), color);
    const identity = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
    this.setMatrix("u_textureMatrix", identity);
    this.setMatrix("u_offsetMatrix", identity);
    this.prepareMaskRefiner();
  }

  private prepareMaskRefiner(): void {
    const { mode, positionBuffer, texCoordBuffer } = this;
    const { enableEffectOptimization, postProcessing } = this.options;
    const isUseful = mode === BackgroundMode.PICTURE || mode === BackgroundMode.COLOR;
    if (!enableEffectOptimization || !isUseful || !postProcessing) return;

    if (environment.isMobileDevice) {
      this.log.warn("Virtual background post-processing isn't allowed on mobile.");
      return;
    }
    if (!positionBuffer || !texCoordBuffer) return;
    postProcessing.init(this.gl, positionBuffer, texCoordBuffer, 4 / 3);
    this.maskRefiner = postProcessing;
  }

  private async prepareVision(): Promise<void> {
    const { context } = this;
    const page = globalThis as { VisionTaskRegistry?: typeof VisionTaskRegistry };
    const registry = await page.VisionTaskRegistry?.getInstance();
    const canvas = context.webgl?.webglCanvas;
    if (!registry?.visionWasm || !canvas)
      throw new Error(`Virtual background assets not found. ${DEPLOY_ASSETS}`);

    this.personFinder = await registry.register("ImageSegmenter", { canvas });
    registry.setVideo(this.personFinder, this.frame);
    this.registry = registry;
    if (!this.options.enableFaceCentering) return;

    // It takes its time, and whoever wants to be seen waits only for the background.
    await this.predictReady;
    if (this.state !== "closed") await this.prepareFaceCentering(registry);
  }

  private async prepareFaceCentering(registry: VisionTaskRegistry): Promise<void> {
    try {
      const faceFinder = await registry.register("FaceDetector");
      registry.setVideo(faceFinder, this.frame);
      this.faceCentering = new FaceCentering(this.mode, faceFinder, registry, this.log);
    } catch (error) {
      this.log.error(`Face detector model not found. ${DEPLOY_ASSETS}`, error);
    }
  }

  private takeFrame(video: HTMLVideoElement): void {
    const { gl, frame } = this;
    const { videoWidth: width, videoHeight: height } = video;
    const hasRoom = width === frame.width && height === frame.height;
    if (!hasRoom) Object.assign(frame, { width, height });
    this.frameContext?.drawImage(video, 0, 0);

    this.useTexture();
    if (hasRoom) gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, gl.RGBA, gl.UNSIGNED_BYTE, frame);
    else gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, frame);
    // The background is blurred with smaller forms of the picture.
    if (this.mode === BackgroundMode.BLUR) gl.generateMipmap(gl.TEXTURE_2D);
    if (hasRoom) return;

    if (isRotate90Or270(this.options.rotation)) this.resize(height, width);
    else this.resize(width, height);
  }

  private tryToFindPerson(registry: VisionTaskRegistry, personFinder: PersonFinder): void {
    try {
      this.drawPerson(registry.getResult(personFinder));
    } catch (error) {
      // The owner closes this node, and until then nothing new is shown.
      this.personFinder = undefined;
      this.options.onAbort?.(error);
    }
  }

  /** Without a mask the previous picture stays. */
  private drawPerson(result: PersonResult): void {
    const { maskRefiner, frame } = this;
    const mask = result.confidenceMasks?.[0].getAsWebGLTexture();
    if (!mask) return;

    if (maskRefiner) maskRefiner.ratio = frame.width / frame.height;
    const refined = maskRefiner?.postProcessing(mask);
    if (this.faceCentering) this.centerFace(this.faceCentering);
    this.drawEffects(refined ?? mask);
    result.close();
    if (refined) this.gl.deleteTexture(refined);
    this.hasMask = true;
    this.settleReady();
  }

  private centerFace(faceCentering: FaceCentering): void {
    const { mat4 } = this.options;
    const { width, height } = this.frame;
    faceCentering.aspectRatio = width / height;
    faceCentering.actionCentering(this.frame);
    const { current, offsetX } = faceCentering;
    if (!current || !mat4) return;

    const placeInPart = (move: readonly number[], size: readonly number[]) => {
      const moved = mat4.translate(mat4.create(), mat4.create(), move);
      return mat4.scale(moved, moved, size);
    };
    this.useProgram();
    if (this.mode === BackgroundMode.BLUR) {
      const { sx, sy, cropWidth, cropHeight } = current;
      // Counted from the lower left corner.
      const corner = [sx / width, 1 - (sy + cropHeight) / height, 0];
      const crop = placeInPart(corner, [cropWidth / width, cropHeight / height, 1]);
      this.setMatrix("u_textureMatrix", crop);
    } else if (this.mode === BackgroundMode.PICTURE) {
      const { scaleRatio, scaleOffsetX, scaleOffsetY } = current;
      const left = scaleOffsetX - offsetX / width;
      const place = placeInPart([left, scaleOffsetY, 0], [scaleRatio, scaleRatio, 1]);
      this.setMatrix("u_offsetMatrix", place);
    }
  }

  /** Without a mask everything is background. */
  private drawEffects(mask?: WebGLTexture): void {
    const { gl, context } = this;
    const textures = [this.texture, mask, this.backgroundTexture, this.waterMarkTexture];
    for (const [unit, texture] of textures.entries()) {
      gl.activeTexture(gl.TEXTURE0 + unit);
      gl.bindTexture(gl.TEXTURE_2D, texture ?? null);
    }
    this.useProgram();
    this.useBufferFrame();
    gl.viewport(0, 0, context.width, context.height);
    this.draw();
    // Nobody else does it, since there is no frame for the next node.
    this.totalFrames++;
  }

  private findUniform(name: string): WebGLUniformLocation | null {
    return this.program ? this.gl.getUniformLocation(this.program, name) : null;
  }

  private setMatrix(name: string, values: Iterable<number>): void {
    this.gl.uniformMatrix4fv(this.findUniform(name), false, new Float32Array(values));
  }
}

function findMode(background: EffectOptions["bg"]): BackgroundMode {
  if (background === "blur") return BackgroundMode.BLUR;
  if (background === "color") return BackgroundMode.COLOR;
  return background ? BackgroundMode.PICTURE : BackgroundMode.AS_IT_IS;
}
