import {
  AlphaStitchingType,
  MediaType,
  MULTI_VIDEO_DATA_TYPE,
  RemoteStreamType,
} from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { environment } from "../base/platform/environment.ts";
import type { View } from "../base/views.ts";
import type { Room } from "../room/room.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { SeiMessage } from "../room/transport/encoded-frames.ts";
import type { FillMode } from "./graph/object-fit.ts";
import type { CanvasPlayer } from "./players/canvas-player.ts";
import type { PlayOptions } from "./players/media-player.ts";
import type { VideoPlayer } from "./players/video-player.ts";
import { RemoteTrack } from "./remote-track.ts";
import type { DecodeDowngrade } from "./track-events.ts";
import type { Mirror } from "./track.ts";

/** The message inside a picture that tells which half of it is the mask of the other. */
const ALPHA_PAYLOAD_TYPE = 50;
/** There the elements of the page sometimes stay black. */
const IOS_WITH_BLACK_ELEMENTS = 17;

/** The picture of a remote user's camera, large or small. */
export class RemoteVideoTrack extends RemoteTrack {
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

  /** Whether a picture without its room can be moved over the page. */
  shouldBeDraggable = true;

  private isCanvasWanted = environment.IOS_MAJOR_VERSION === IOS_WITH_BLACK_ELEMENTS;
  private canvasPlayer: CanvasPlayer | undefined;
  private isCanvasLoading = false;

  constructor(room: Room, user: Downlink, mediaType: number = MediaType.BIG_VIDEO) {
    super(room, user, { mediaType, manager: room.videoManager });
    this.once("first-video-frame", (frame) => room.emit("first-video-frame", frame));
    this.player.on("player-state-changed", () => this.showWantedCanvas());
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

  /** How many pictures a second were decoded before the last heartbeat; 0 when nobody knows. */
  get decodeFPS(): number {
    const { room, userId, streamNumber } = this;
    const stream = room.heartbeatReport?.msg_down_stream_info.find(
      ({ msg_user_info }) => msg_user_info.str_identifier === userId,
    );
    const picture = stream?.msg_video_status.find(
      ({ uint32_video_stream_type }) => uint32_video_stream_type === streamNumber,
    );
    return picture?.uint32_video_dec_fps ?? 0;
  }

  override async play(view?: View | View[] | null, options?: PlayOptions): Promise<void> {
    this.isCanvasWanted = options?.canvasRender ?? this.isCanvasWanted;
    await super.play(view, options);
    this.showWantedCanvas();
    const { player } = this;
    player.calculateStat();
    innerEmitter.emit(INNER_EVENT.REMOTE_VIDEO_PLAY_START, { track: this, player });
  }

  override stop(isImmediate?: boolean): void {
    const { player } = this;
    innerEmitter.emit(INNER_EVENT.REMOTE_VIDEO_PLAY_FINISH, { track: this, player });
    this.canvasPlayer?.close();
    this.canvasPlayer = undefined;
    super.stop(isImmediate);
  }

  /** A sender may put a person and the person's mask into one picture, and says so in its messages. */
  updateAlphaRenderInfo(message: SeiMessage): void {
    const type = readStitchingType(message);
    if (!type || message.userId !== this.userId) return;

    if (this.canvasPlayer?.alphaNode) {
      this.canvasPlayer.changeStitching(type);
    } else {
      this.player.shouldRenderAlpha = true;
      void this.useCanvasPlayer(type);
    }
  }

  /** Whether a person who is shown without the room can be moved over the page. */
  setDraggable(isDraggable: boolean): void {
    this.shouldBeDraggable = isDraggable;
    const alphaNode = this.canvasPlayer?.alphaNode;
    if (!alphaNode) return;

    alphaNode.draggable = isDraggable;
    alphaNode.bindDragEvents();
  }

  onDecodeDowngradeStateChanged(downgrade: DecodeDowngrade): void {
    this.emit("decode-downgrade-state-changed", downgrade);
  }

  /** What others publish is theirs to mirror. */
  override setMirror(mirror: Mirror | undefined): void {
    if (mirror !== "publish" && mirror !== "both") super.setMirror(mirror);
  }

  /** The connection is gone, and it takes a while until there is another. */
  protected override onTrackEnded(): void {
    super.onTrackEnded();
    this.player.holdPicture();
  }

  /** The next subscription begins with the large picture. */
  protected override releasePlayer(): void {
    super.releasePlayer();
    if (this.streamType === RemoteStreamType.Main) this.room.changeType(false, this.user);
  }

  /** As heartbeats count the pictures of a user. */
  private get streamNumber(): number {
    const { MULTI_DATA_AUX_IMG, MULTI_DATA_SMALL_IMG, MULTI_DATA_BIG_IMG } = MULTI_VIDEO_DATA_TYPE;
    if (this.mediaType === MediaType.AUX_VIDEO) return MULTI_DATA_AUX_IMG;
    return this.isSmall ? MULTI_DATA_SMALL_IMG : MULTI_DATA_BIG_IMG;
  }

  private showWantedCanvas(): void {
    const { isPlaying, canvas } = this.player;
    if (this.isCanvasWanted && isPlaying && !canvas) void this.useCanvasPlayer();
  }

  /** What draws is loaded only now. */
  private async useCanvasPlayer(stitchingType?: AlphaStitchingType): Promise<void> {
    if (!this.isPlayCalled || !this.player.element || this.isCanvasLoading) return;

    this.log.info("useCanvasPlayer", stitchingType);
    this.isCanvasLoading = true;
    try {
      const { CanvasPlayer } = await import("./players/canvas-player.ts");
      if (!this.isPlayCalled) return;
      this.canvasPlayer?.close();
      this.canvasPlayer = new CanvasPlayer(this, stitchingType);
    } catch (error) {
      this.log.error("the picture stays in its element", error);
    } finally {
      this.isCanvasLoading = false;
    }
  }
}

/** The screen that a remote user shares. */
export class RemoteAuxiliaryTrack extends RemoteVideoTrack {
  override objectFit: FillMode = "contain";

  constructor(room: Room, user: Downlink) {
    super(room, user, MediaType.AUX_VIDEO);
  }

  override get isRemotePublished(): boolean {
    return this.user.muteState.hasAuxiliary;
  }
}

function readStitchingType({ seiPayloadType, data }: SeiMessage): AlphaStitchingType | undefined {
  const [first, second, type] = new Uint8Array(data);
  const isAlpha = seiPayloadType === ALPHA_PAYLOAD_TYPE && data.byteLength % 3 === 0;
  if (!isAlpha || first !== 0 || second !== 1) return undefined;

  const { horizontal, vertical } = AlphaStitchingType;
  return [horizontal, vertical].find((known) => known === type);
}
