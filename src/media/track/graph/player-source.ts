/*
 * Turns a video player into a source node: the player's element is the image to draw, and every
 * change to the playing state calls `tryVideoFrameCallback`.
 */
import { PlayerState } from "../../base/enums.ts";
import { listenerRegistry } from "../../base/listener-registry.ts";
import type { PlayerStateChange } from "../players/media-player.ts";
import type { VideoPlayer } from "../players/video-player.ts";
import { ImageSourceNode } from "./image-source.ts";
import type { VideoContext } from "./video-context.ts";
import type { Picture, VideoNodeOptions } from "./video-node.ts";

/** Brings what a player plays, for as long as it plays it. */
export class VideoPlayerSourceNode extends ImageSourceNode {
  constructor(
    context: VideoContext,
    readonly player: VideoPlayer,
    options: VideoNodeOptions = {},
  ) {
    // The name stands before the options so that a subclass or caller can replace it.
    super(context, { name: "videoPlayerSource", ...options });
    listenerRegistry
      .create(this, player)
      .add("player-state-changed", ({ state }: PlayerStateChange) => {
        if (state === PlayerState.PLAYING) this.tryVideoFrameCallback();
      });
  }

  /**
   * Asked of the player each time and not kept here.
   */
  override get image(): Picture | undefined {
    return this.player.element;
  }
}
