import type { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { INIT, StateMachine, type StateEvents } from "../../base/state-machine.ts";
import type { VideoPlayer } from "../players/video-player.ts";
import { ImageSourceNode, type ImageSourceOptions } from "./image-source.ts";
import { VideoPlayerSourceNode } from "./player-source.ts";
import { TextSourceNode, type TextOptions } from "./text-source.ts";
import { TrackDestinationNode } from "./track-destination.ts";
import { VideoTrackSourceNode } from "./track-source.ts";
import type { DestinationOptions } from "./video-destination.ts";
import type { Picture, VideoNodeOptions } from "./video-node.ts";
import type { WebGLVideoContext } from "./webgl-context.ts";

export interface VideoContextOptions {
  name: string;
  logger: ScopedLogger;
  /** In frames per second. */
  frameRate: number;
}

export interface VideoContextEvents extends StateEvents {
  created: [previous: string];
  /** All nodes close. */
  disconnect: [];
  /** The context ended by itself. */
  unavailable: [error: CoreRtcError];
}

/** Owns the canvas that a graph of nodes draws on. */
export abstract class VideoContext extends StateMachine<VideoContextEvents> {
  private static _ids = 0;

  readonly name: string;
  readonly log: ScopedLogger;
  /** The destinations follow a change at once. */
  frameRate: number;
  hasAlpha = false;
  willReadFrequently = false;
  /** Why the context ended last. */
  error: CoreRtcError | undefined;

  protected surface: HTMLCanvasElement | undefined;

  constructor({ name, logger, frameRate }: VideoContextOptions) {
    super("VideoContext");
    this.name = name;
    this.log = logger.createChild({ id: `vc-${name}` });
    this.frameRate = frameRate;
  }

  /** Where finished frames are seen. */
  get canvas(): HTMLCanvasElement | undefined {
    return this.surface;
  }

  get available(): boolean {
    return this.state === "created";
  }

  get width(): number {
    return this.surface?.width ?? 0;
  }

  set width(width: number) {
    this.setSize(width, this.height);
  }

  get height(): number {
    return this.surface?.height ?? 0;
  }

  set height(height: number) {
    this.setSize(this.width, height);
  }

  /** This context, when it draws with WebGL. */
  get webgl(): WebGLVideoContext | undefined {
    return undefined;
  }

  /** The canvas's own way to draw, when this is a 2D context. */
  get ctx2d(): CanvasRenderingContext2D | undefined {
    return undefined;
  }

  setSize(width: number, height: number): void {
    if (this.surface) setCanvasSize(this.surface, width, height);
  }

  /** Ends every node of this context. Answers the error that it was given. */
  destroy(error?: CoreRtcError): CoreRtcError | undefined {
    const success = () => {
      if (error) this.reportLoss(error);
      this.removeAllListeners();
    };
    const transition = { action: "destroy", from: ["created"], to: INIT, success };
    this.changeStateNow({ ...transition, ignoreError: true }, () => {
      if (error) this.error = error;
      this.countDestruction(error);
      this.disconnect();
      this.log.info(`video context destroy${error ? `: ${error.message}` : ""}`);
      this.release();
    });
    return error;
  }

  disconnect(): void {
    this.emit("disconnect");
  }

  /** The name becomes the ID of the player that plays the track. */
  createVideoTrackSource(track: MediaStreamTrack, name: string): VideoTrackSourceNode {
    return new VideoTrackSourceNode(this, track, { playerId: name });
  }

  createVideoTrackDestination(options?: DestinationOptions): TrackDestinationNode {
    return new TrackDestinationNode(this, options);
  }

  createVideoImageSource(
    image: Picture | undefined,
    options?: ImageSourceOptions,
  ): ImageSourceNode {
    return new ImageSourceNode(this, { ...options, image });
  }

  createVideoPlayerSource(player: VideoPlayer, options?: VideoNodeOptions): VideoPlayerSourceNode {
    return new VideoPlayerSourceNode(this, player, options);
  }

  createTextSource(text: TextOptions, options?: VideoNodeOptions): TextSourceNode {
    return new TextSourceNode(this, text, options);
  }

  /** Drops what `create` has made. */
  protected abstract release(): void;

  protected abstract countDestruction(error: CoreRtcError | undefined): void;

  /** Tells the owner, where somebody has to find another way. */
  protected reportLoss(_error: CoreRtcError): void {}

  protected createWith(kind: "webgl" | "2d", key: number, prepare: () => void): void {
    const transition = {
      action: "create",
      from: [INIT],
      to: "created",
      success: () => {
        this.log.info(`video context created use ${kind}`);
        kvStatManager.addSuccessEvent({ key });
      },
      fail: ({ cause }: Error) => {
        const name = kind === "webgl" ? "gl" : kind;
        this.log.error(`video ${name} context create failed`, cause);
        kvStatManager.addFailedEvent({ key, error: cause as CoreRtcError });
      },
    };
    this.changeStateNow(transition, prepare);
  }

  protected createCanvas(): HTMLCanvasElement {
    const canvas = document.createElement("canvas");
    canvas.id = `qvmr_${this.name}_${VideoContext._ids++}`;
    return canvas;
  }
}

/** A canvas that gets its size again loses its picture, and whoever watches it would see that. */
export function setCanvasSize(canvas: HTMLCanvasElement, width: number, height: number): void {
  if (canvas.width !== Math.floor(width)) canvas.width = width;
  if (canvas.height !== Math.floor(height)) canvas.height = height;
}
