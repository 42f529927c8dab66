import { VideoPlayer } from "../players/video-player.ts";
import { VideoPlayerSourceNode } from "./player-source.ts";
import type { VideoContext } from "./video-context.ts";
import type { VideoNodeOptions } from "./video-node.ts";

export interface TrackSourceOptions extends VideoNodeOptions {
  playerId: string;
}

/** Brings the pictures of a track, which it plays out of sight. */
export class VideoTrackSourceNode extends VideoPlayerSourceNode {
  constructor(
    context: VideoContext,
    track: MediaStreamTrack,
    { playerId, ...options }: TrackSourceOptions,
  ) {
    const log = options.logger ?? context.log;
    const player = new VideoPlayer({ id: playerId, log, track, muted: true, objectFit: "contain" });
    super(context, player, { name: "videoTrackSource", ...options });
    if (this.state !== "closed") void this.play();
  }

  get available(): boolean {
    return this.player.isPlaying && !this.waitingFirstFrame;
  }

  replaceTrack(track: MediaStreamTrack): void {
    this.waitingFirstFrame = true;
    this.player.setTrack(track);
    void this.play();
  }

  override close(): void {
    super.close();
    this.player.stop();
  }

  private async play(): Promise<void> {
    try {
      await this.player.play();
    } catch {
      // The player has logged it, and goes on with the next touch of the user.
    }
  }
}
