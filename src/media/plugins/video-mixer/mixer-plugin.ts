/*
 * Mixes sources into one video track and keeps that mix in line with what the caller asks for. A
 * start builds the track and a source list per kind, applies the options, begins the preview and
 * then starts the mix; an update takes the same path over the existing track and lists. The canvas
 * is changed first, then the kinds one after another, and failures are gathered per source instead
 * of ending the run. Stop closes the track and forgets both the mix and the view, after which an
 * update throws until there is another start.
 */
import { ErrorCode } from "../../base/errors/error-codes.ts";
import { RtcError } from "../../base/errors/public-error.ts";
import { deepClone } from "../../base/object-copies.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { getViewListFromView } from "../../base/views.ts";
import { LocalMixVideoTrack } from "../../track/mix-track.ts";
import type { Plugin, PluginCore } from "../plugin.ts";
import {
  mixerRules,
  type MixerOptions,
  type MixItems,
  type StartMixerOptions,
} from "./mixer-options.ts";
import { cameras, images, screens, texts, videos } from "./source-kinds.ts";
import { SourceList, type MixFailure } from "./source-list.ts";

type Kind = keyof MixItems;
type SourceLists = { readonly [Each in Kind]: SourceList<MixItems[Each]> };

export interface MixerResult {
  /** The mix, to be played or sent. */
  readonly track: MediaStreamTrack | null;
  readonly result: {
    /** What was asked for, with the lists that are now in the mix. */
    readonly successOptions: MixerOptions;
    /**
     * Filled when some sources failed but something else succeeded. When nothing did, the same
     * list travels in the data of the thrown error instead.
     */
    readonly failedDetails: MixFailure[];
  };
}

/**
 * The order in which kinds are brought up to date, whatever order the caller's keys have.
 */
const KINDS: readonly Kind[] = ["camera", "screen", "text", "image", "video"];

/**
 * Shared by all instances, so that their log ids differ: vmix1, vmix2 and so on.
 */
let count = 0;

/** Composes one picture of cameras, screens, texts, images and videos. */
export class VideoMixer implements Plugin {
  static readonly Name = "VideoMixer";

  private readonly log: ScopedLogger;
  /**
   * Undefined before a start and after a stop, which is how an update knows that there is nothing
   * to change.
   */
  private mix: { readonly track: LocalMixVideoTrack; readonly lists: SourceLists } | undefined;
  private view: MixerOptions["view"];

  constructor(private readonly core: PluginCore) {
    this.log = core.log.createChild({ id: `vmix${++count}` });
    this.log.info("created");
  }

  getName(): string {
    return VideoMixer.Name;
  }

  getAlias(): string {
    return "vmix";
  }

  getGroup(): string {
    return "vmix";
  }

  getValidateRule(phase: "start" | "update" | "stop"): object {
    return mixerRules[phase];
  }

  /**
   * The callback is split off here, so it is not part of the options that are cloned and handed
   * back in the result.
   */
  async start({ onScreenShareStop, ...options }: StartMixerOptions): Promise<MixerResult> {
    const { room } = this.core;
    const track = new LocalMixVideoTrack(room.videoManager);
    const lists: SourceLists = {
      camera: new SourceList(cameras(track, room)),
      screen: new SourceList(
        screens(track, room, (id) => {
          // The source leaves its list before the caller is told, so the callback finds the id
          // free. `lists` can be named inside its own initializer because this runs when a screen
          // ends, long after the assignment.
          lists.screen.remove(id);
          onScreenShareStop?.(id);
        }),
      ),
      text: new SourceList(texts(track)),
      image: new SourceList(images(track)),
      video: new SourceList(videos(track)),
    };
    // Set before the first await, so that a stop during loading, or the one in the catch below,
    // finds the track to close.
    this.mix = { track, lists };
    try {
      const result = await this.apply(track, lists, options);
      // Not awaited: a preview that can't play is logged and neither delays nor fails the start.
      this.show(track, options.view).catch((error: unknown) =>
        this.log.warn("the preview does not play yet", error),
      );
      await track.startMix();
      return { track: track.outMediaTrack, result };
    } catch (error) {
      this.stop();
      throw error;
    }
  }

  async update(options: MixerOptions = {}): Promise<MixerResult> {
    if (!this.mix) {
      const message = "mixTrack doesn't initialize!";
      throw new RtcError({ code: ErrorCode.INVALID_OPERATION, message });
    }

    const { track, lists } = this.mix;
    const result = await this.apply(track, lists, options);
    // Awaited, unlike in a start, so an update rejects when the preview can't play, even though
    // its sources are already in the mix.
    await this.show(track, options.view);
    return { track: track.outMediaTrack, result };
  }

  /** Also ends the cameras and screens of the mix. */
  stop(): void {
    this.mix?.track.close();
    this.mix = undefined;
    this.view = undefined;
  }

  destroy(): void {
    this.stop();
  }

  /** Fails only when nothing of what was asked for could be done. */
  private async apply(
    track: LocalMixVideoTrack,
    lists: SourceLists,
    options: MixerOptions,
  ): Promise<MixerResult["result"]> {
    // The lists in this object are overwritten below, and its items are kept for comparison with
    // the next update, hence a clone and not the caller's own object.
    const wanted = deepClone(options);
    this.changeCanvas(track, wanted.canvasInfo);

    const failedDetails: MixFailure[] = [];
    let hasSuccess = false;
    for (const kind of KINDS) {
      const items = wanted[kind];
      if (!items) continue;

      const failures = await bringTo(lists, kind, items);
      failedDetails.push(...failures);
      // An empty list counts as a success, since removing is all it asks. With three items, two
      // failures still count as a success and three don't.
      if (failures.length === 0 || failures.length < items.length) hasSuccess = true;
      // Reports what is really in the mix: a new source that failed is absent, and a known one
      // that failed has its earlier values.
      Object.assign(wanted, { [kind]: lists[kind].list() });
    }
    // Options without any list have neither a success nor a failure, and return normally.
    if (hasSuccess || failedDetails.length === 0) return { successOptions: wanted, failedDetails };

    const message = "all sources mix failed";
    throw new RtcError({ code: ErrorCode.INVALID_PARAMETER, message, data: { failedDetails } });
  }

  private changeCanvas(track: LocalMixVideoTrack, canvas: MixerOptions["canvasInfo"]): void {
    if (!canvas) return;

    const { width, height, canvasColor, frameRate } = canvas;
    // Colour and frame rate stay as they were when left out, while the size is set each time
    // because the rules require both sides.
    if (canvasColor) track.setMixBackground(canvasColor);
    if (frameRate) track.setFps(frameRate);
    track.resizeMixCanvas(width, height);
  }

  /** Without a view, the element that was named before may be another one by now. */
  private async show(track: LocalMixVideoTrack, view = this.view): Promise<void> {
    // The default parameter steps in for undefined but not for null, so leaving the view out plays
    // in the earlier one and null ends the preview.
    this.view = view;
    const elements = getViewListFromView(view);
    if (elements.length > 0) await track.play(elements);
    else track.stop();
  }
}

/**
 * Inside the loop the compiler sees the list and the items as separate unions; the type parameter
 * and the cast tie both to the same kind. Callers must pass items that belong to `kind`.
 */
function bringTo<Each extends Kind>(
  lists: SourceLists,
  kind: Each,
  items: readonly MixItems[Kind][],
): Promise<MixFailure[]> {
  return lists[kind].bringTo(items as MixItems[Each][]);
}
