/*
 * Captures the context's canvas once, in the constructor, and offers the result as a video track.
 * A track that ends destroys the context with an error, and so does one that stays muted, once
 * `enableCheckMute` was called. Where a canvas has to be in the page, it is put there in a hidden
 * container before a frame is rendered. Closing stops the track and takes the container away.
 */
import { listenerRegistry } from "../../base/listener-registry.ts";
import { environment } from "../../base/platform/environment.ts";
import { createGraphError, GraphFailure } from "./graph-error.ts";
import type { VideoContext } from "./video-context.ts";
import { VideoDestinationNode, type DestinationOptions } from "./video-destination.ts";

const MAX_MUTED_MS = 5000;
/** Before this one, a canvas that isn't in the page is captured as a still picture. */
const SAFARI_WITH_FREE_CANVASES = 17;

/** Makes a live track out of what the chain draws. A track that stands still ends the context. */
export class TrackDestinationNode extends VideoDestinationNode {
  private _videoTrack: MediaStreamTrack | undefined;
  private readonly _canvasContainer = createCanvasContainer();
  private muteTimeout: ReturnType<typeof setTimeout> | undefined;
  /** Stands for the one who watches the track for standstill in the registry. */
  private readonly _subscription = {};

  constructor(context: VideoContext, options?: DestinationOptions) {
    super(context, options);
    const [track] = context.canvas?.captureStream().getVideoTracks() ?? [];
    // Without a canvas there is no track, and `videoTrack` stays undefined.
    if (!track) return;

    this._videoTrack = track;
    // Calling `stop` on a track fires no "ended" event, so `close` doesn't come through here.
    listenerRegistry.create(this, track).add("ended", () => {
      context.destroy(createGraphError(GraphFailure.TRACK_ENDED, "video track ended"));
    });
  }

  get videoTrack(): MediaStreamTrack | undefined {
    return this._videoTrack;
  }

  enableCheckMute(): void {
    // Drops an earlier watcher and its timer, so calling this twice leaves one of each.
    this.disableCheckMute();
    if (!this._videoTrack) return;

    // Registered apart from the "ended" handler, so that the check can be switched off by itself.
    listenerRegistry.create(this._subscription, this._videoTrack).add("mute", () => {
      clearTimeout(this.muteTimeout);
      // Nothing listens for the track to recover. `checkMute` looks at it again after five seconds
      // instead.
      this.muteTimeout = setTimeout(() => this.checkMute(), MAX_MUTED_MS);
    });
  }

  disableCheckMute(): void {
    listenerRegistry.remove(this._subscription);
    clearTimeout(this.muteTimeout);
  }

  putCanvasIntoDom(): void {
    const { canvas } = this.context;
    // Runs before each frame, so it has to return early once the canvas is in the page. A canvas
    // that was taken out since is put back.
    if (!this._canvasContainer || !canvas || document.getElementById(canvas.id)) return;

    this.log.info(`${this.name} put canvas to body`);
    document.body.append(this._canvasContainer);
    this._canvasContainer.append(canvas);
  }

  override render(sequence: number): boolean {
    this.putCanvasIntoDom();
    return super.render(sequence);
  }

  override render2d(sequence: number): boolean {
    this.putCanvasIntoDom();
    return super.render2d(sequence);
  }

  override close(): void {
    super.close();
    this.disableCheckMute();
    this._videoTrack?.stop();
    this._videoTrack = undefined;
    this._canvasContainer?.remove();
  }

  private checkMute(): void {
    // A track that has recovered is left alone, as is one in a hidden page, where browsers hold
    // drawing back. The next check comes only after another "mute" event.
    if (!this._videoTrack?.muted || document.hidden) return;

    this.context.destroy(createGraphError(GraphFailure.TRACK_MUTED, "video track muted"));
  }
}

function createCanvasContainer(): HTMLElement | undefined {
  const { IS_SAFARI, SAFARI_VERSION } = environment;
  // "16.4" is read as 16 and gets a container. A version that can't be read gives NaN, which fails
  // the comparison and gets one too.
  if (!IS_SAFARI || Number.parseInt(SAFARI_VERSION, 10) >= SAFARI_WITH_FREE_CANVASES)
    return undefined;

  const container = document.createElement("div");
  container.hidden = true;
  return container;
}
