/*
 * Draws a camera with its effects on a WebGL canvas and offers the result as a track. Each `show`
 * turns the look into one flat set of options and compares it with the last. If at most the input
 * track differs, the running node is kept; otherwise a new node is built, and `show` settles only
 * when it has a picture and can find persons. The context and the destination outlive the nodes,
 * so the changes all reach the same destination.
 */
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { turnSize } from "../../base/pictures.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { delay } from "../../base/waiting.ts";
import type { CameraGraph, CameraLook, EffectLook } from "./camera-graph.ts";
import { CanvasCopyDestinationNode } from "./canvas-copy-destination.ts";
import type { EffectOptions } from "./effect-contract.ts";
import { waitForPicture } from "./picture-source.ts";
import type { NodeInfo } from "./video-node.ts";
import { VirtualBackgroundNode } from "./virtual-background-node.ts";
import { WebGLVideoContext } from "./webgl-context.ts";

/** The first picture of a person may take long: what finds persons has to get ready. */
const MAX_WAIT_FOR_PERSON_MS = 5000;

/** Hides the background and beautifies faces, and does all that is wanted besides in the same step. */
export class EffectCameraGraph implements CameraGraph {
  readonly kind = "webgl";

  private readonly context: WebGLVideoContext;
  private readonly destination: CanvasCopyDestinationNode;
  private options: EffectOptions | undefined;
  private node: VirtualBackgroundNode | undefined;

  constructor(logger: ScopedLogger, frameRate: number, handleLost: (error: unknown) => void) {
    this.context = new WebGLVideoContext({ name: "m", logger, frameRate });
    this.context.create();
    this.context.on("unavailable", handleLost);
    this.destination = new CanvasCopyDestinationNode(this.context, { name: "mainDestination" });
  }

  get isAvailable(): boolean {
    return this.context.available;
  }

  get canvas(): HTMLCanvasElement | undefined {
    return this.context.canvas;
  }

  get videoTrack(): MediaStreamTrack | undefined {
    return this.destination.videoTrack;
  }

  async show(look: CameraLook): Promise<void> {
    // A look without effects changes nothing here; what was drawn before stays.
    if (!look.effects) return;

    const options = describeEffects(look, look.effects);
    // The rate belongs to the context and not to the options, so a new rate alone doesn't rebuild
    // the node.
    this.context.frameRate = look.frameRate;
    if (this.node && this.options && differOnlyInInput(options, this.options)) {
      // Another camera track of the same size is swapped in here. One of another size differs in
      // width or height as well and needs a new node.
      if (options.input !== this.options.input) this.node.replaceTrack(options.input);
    } else {
      await this.replaceNode(options);
    }
    this.options = options;
  }

  getInfo(): NodeInfo {
    return this.destination.getInfo();
  }

  close(): void {
    this.context.destroy();
  }

  private async replaceNode(options: EffectOptions): Promise<void> {
    const { context, destination } = this;
    destination.disableCheckMute();
    this.node?.close();
    const node = new VirtualBackgroundNode(context, options);
    this.node = node;
    node.connect(destination);
    destination.enableCheckMute();

    // The time limit for finding a person starts only after this, so a camera that is slow to
    // bring its first picture doesn't use it up.
    await waitForPicture(node);
    // Whichever settles first decides: true when persons can be found, false after 5000 ms. If
    // `predictReady` rejects first, that error goes to the caller of `show`.
    const isReady = await Promise.race([
      node.predictReady.then(() => true),
      delay(MAX_WAIT_FOR_PERSON_MS).then(() => false),
    ]);
    // The context may have gone during the waits. This is checked before the timeout, so that the
    // real cause is reported.
    if (!context.available) throw context.error ?? new Error("the graph was closed");
    if (!isReady)
      throw new CoreRtcError({ code: CoreErrorCode.API_CALL_TIMEOUT, message: "update timeout" });
  }
}

function describeEffects(look: CameraLook, effects: EffectLook): EffectOptions {
  const { mirror, rotation, watermark, camera } = look;
  const size = turnSize(camera, rotation);
  // `waterMark` is written even when undefined, so taking a watermark away counts as a difference.
  return { ...effects, ...size, input: camera.track, mirror, rotation, waterMark: watermark };
}

/**
 * Values are compared by identity: an equal colour in a new array still counts as a change and
 * rebuilds the node.
 */
function differOnlyInInput(one: EffectOptions, other: EffectOptions): boolean {
  const names = Object.keys(one) as (keyof EffectOptions)[];
  return names.every((name) => name === "input" || one[name] === other[name]);
}
