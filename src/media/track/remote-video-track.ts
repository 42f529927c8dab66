import type * as contracts from "../base/contracts.ts";
import type { Downlink, Mirror, PlayOptions, Room, View } from "../base/contracts.ts";
import { MediaType, RemoteStreamType } from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import type { VideoPlayer } from "./players/video-player.ts";
import { RemoteTrack } from "./remote-track.ts";

/** The picture of a remote user's camera, large or small. */
export class RemoteVideoTrack extends RemoteTrack implements contracts.RemoteVideoTrack {
  declare readonly player: VideoPlayer;
  readonly stat: Record<string, number> = {
    bytesReceived: 0,
    packetsReceived: 0,
    packetsLost: 0,
    framesReceived: 0,
    framesDecoded: 0,
    frameWidth: 0,
    frameHeight: 0,
    end2EndDelay: 0,
    jitterBufferDelay: 0,
  };

  constructor(room: Room, user: Downlink, mediaType: number = MediaType.BIG_VIDEO) {
    super(room, user, { mediaType, manager: room.videoManager });
    this.once("first-video-frame", (frame) => room.emit("first-video-frame", frame));
  }

  get isRemotePublished(): boolean {
    return this.user.muteState.videoAvailable;
  }

  get isBig(): boolean {
    return this.mediaType === MediaType.BIG_VIDEO;
  }

  get isSmall(): boolean {
    return this.mediaType === MediaType.SMALL_VIDEO;
  }

  override async play(view?: View | View[] | null, options?: PlayOptions): Promise<void> {
    await super.play(view, options);
    const { player } = this;
    player.calculateStat();
    innerEmitter.emit(INNER_EVENT.REMOTE_VIDEO_PLAY_START, { track: this, player });
  }

  override stop(isImmediate?: boolean): void {
    const { player } = this;
    innerEmitter.emit(INNER_EVENT.REMOTE_VIDEO_PLAY_FINISH, { track: this, player });
    super.stop(isImmediate);
  }

  /** What others publish is theirs to mirror. */
  override setMirror(mirror: Mirror | undefined): void {
    if (mirror !== "publish" && mirror !== "both") super.setMirror(mirror);
  }

  /** The next subscription begins with the large picture. */
  protected override releasePlayer(): void {
    super.releasePlayer();
    if (this.streamType === RemoteStreamType.Main) this.room.changeType(false, this.user);
  }
}

/** The screen that a remote user shares. */
export class RemoteAuxiliaryTrack extends RemoteVideoTrack {
  override objectFit: contracts.ObjectFit = "contain";

  constructor(room: Room, user: Downlink) {
    super(room, user, MediaType.AUX_VIDEO);
  }

  override get isRemotePublished(): boolean {
    return this.user.muteState.hasAuxiliary;
  }
}
