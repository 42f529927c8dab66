import { AudioCodecPipelineType, MediaType, UserRole } from "../base/enums.ts";
import { IS_INSERTABLE_STREAM_SUPPORTED } from "../base/platform/features.ts";
import type { Room } from "../room/room.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { EncodedFrame } from "../room/transport/encoded-frames.ts";
import { VolumeMeter } from "./audio/volume-meter.ts";
import type { RemoteAudioPlayer } from "./players/remote-audio-player.ts";
import { RemoteTrack } from "./remote-track.ts";

/** A frame, and when it was captured by the network's clock. */
interface TimedFrame {
  ntp: number;
  frame: EncodedFrame;
  hasLeavingTag: boolean;
}

/** What a remote user says. */
export class RemoteAudioTrack extends RemoteTrack {
  declare readonly player: RemoteAudioPlayer;
  readonly stat: Record<string, number> = {
    bytesReceived: 0,
    packetsReceived: 0,
    packetsLost: 0,
    end2EndDelay: 0,
    jitterBufferDelay: 0,
  };
  /** 0 to 1, from the receiver's statistics. */
  volume = 0;
  /** Takes the sound while no player has begun: browsers keep what nobody takes, and are late with it later. */
  private sink: HTMLAudioElement | undefined;
  private unheardTrack: MediaStreamTrack | null = null;

  constructor(room: Room, user: Downlink) {
    super(room, user, { mediaType: MediaType.AUDIO, manager: room.audioManager });
    this.on("stateChanged", this.updateSink, this);
    this.on("output-media-track-changed", this.updateSink, this);
    this.on("player-state-changed", this.updateSink, this);
  }

  get isRemotePublished(): boolean {
    return this.user.muteState.audioAvailable;
  }

  /** 0 to 100. */
  get dbVolume(): number {
    if (VolumeMeter.isRunning) return this.player.pipeline.volumeMeter.getVolumeDb();
    return Math.floor(Math.max(10 * Math.log10(this.volume) + 100, 0));
  }

  /** Whether its frames can be decoded here, or already are. */
  get enableDecodeFrame(): boolean {
    const hasBrowserFailed = this.player.element?.error?.code === MediaError.MEDIA_ERR_DECODE;
    const canDecode = "AudioDecoder" in globalThis && IS_INSERTABLE_STREAM_SUPPORTED;
    return this.manager.decodePipeline.some(Boolean) || (hasBrowserFailed && canDecode);
  }

  override getAudioLevel(): number {
    return Math.min(1, this.volume || super.getAudioLevel());
  }

  /** Listeners learn when each frame was captured, so that they can show what belongs to it. */
  protected override getProcessorDetails(type: number): object {
    const isTimed = type === AudioCodecPipelineType.NTP_TO_AUDIO_FRAME;
    if (!isTimed || !this.isAvailable || this.room.role !== UserRole.AUDIENCE) return {};

    const onAudioFrameNTPTime = ({ ntp, frame, hasLeavingTag }: TimedFrame) =>
      this.emit("audio-frame-with-ntp", { ntp, frame, hasLeavingTag });
    return { onAudioFrameNTPTime };
  }

  protected override onPlayerError(): void {
    if (!this.enableDecodeFrame) return;

    this.log.warn("use audio decoder");
    void this.room.enableInsertableStreams();
  }

  private updateSink(): void {
    const isUnheard = this.isSubscribed && this.player.isStopped && !this.player.element;
    const track = isUnheard ? this.outMediaTrack : null;
    if (track === this.unheardTrack) return;

    this.unheardTrack = track;
    this.sink ??= Object.assign(new Audio(), { muted: true, autoplay: true });
    this.sink.srcObject = track && new MediaStream([track]);
  }
}
