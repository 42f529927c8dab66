/*
 * Moves local tracks onto the room's uplink and off it again, and looks after the uplink's life.
 * Publishing takes the present uplink or creates one, shared if the room has a single peer
 * connection and its own otherwise. Methods that change a running track do nothing without an
 * uplink. The uplink is held by the room and also given to the network quality, so both must be
 * updated together when it comes or goes.
 */
import {
  CONNECTION_CLOSED_REASON,
  ConnectionState,
  MediaType,
  RemoteStreamType,
  UserRole,
} from "../../base/enums.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import { Scene } from "../../base/scene.ts";
import type { LocalVideoTrack } from "../../track/camera-track.ts";
import type { LocalTrack } from "../../track/local-track.ts";
import type { LocalAudioTrack } from "../../track/microphone-track.ts";
import type { Room } from "../room.ts";
import { isSharedLink } from "../shared-links.ts";
import type { BandwidthOptions, Uplink } from "../transport/uplink.ts";

/** Sends the room's local tracks. The uplink begins with the first of them and ends with the last. */
export class LocalPublishing {
  constructor(private readonly room: Room) {}

  /** Done when the service hears or sees the track. */
  async publish(track: LocalTrack): Promise<void> {
    const { room } = this;
    innerEmitter.emit(INNER_EVENT.PUBLISH_START, { room });
    room.getLogger().info(`publish() => ${describe(track)}`);
    // The track counts as being published before the service is told what is.
    const sending = Promise.resolve().then(() => this.send(track));
    try {
      // The sending begins a microtask later, when this call has already marked the track. It is
      // awaited once more below, so that its failure reaches the caller in any case.
      await track.publish(room, sending);
      await sending;
    } catch (error) {
      innerEmitter.emit(INNER_EVENT.PUBLISH_FAILED, { room });
      throw error;
    }
  }

  async unpublish(track: LocalTrack): Promise<void> {
    const { room } = this;
    // In a live room only an anchor may send, so there's nothing to take back from the service for
    // anyone else.
    const canPublish = room.scene !== Scene.LIVE || room.role === UserRole.ANCHOR;
    const uplink = room.uplinkConnection;
    // Comes before the check, so the track is released locally even if there is no uplink or the
    // role has changed.
    track.unpublish();
    if (!canPublish || !uplink) return;

    room.getLogger().info(`unpublish() => ${describe(track)}`);
    // A refusal is ignored, so that the uplink is still closed or the camera restored.
    await uplink.unpublish(nameTrack(track)).catch(() => undefined);
    if (room.localTracks.size === 0) this.closeUplink();
    else if (track.mediaType === MediaType.BIG_VIDEO) await this.showCameraAgain();
  }

  /** A screen may have been shown in the camera's place. */
  private async showCameraAgain(): Promise<void> {
    const { room } = this;
    const { localMainVideoTrack } = room;
    // Without a published camera there is nothing to bring back.
    if (!localMainVideoTrack?.isPublished) return;

    try {
      await room.uplinkConnection?.publish({ localVideoTrack: localMainVideoTrack });
    } catch (error) {
      room.getLogger().warn("the camera isn't shown again:", error);
    }
  }

  closeUplink(reason: string = CONNECTION_CLOSED_REASON.LOCAL_UNPUBLISH): void {
    const { room } = this;
    const uplink = room.uplinkConnection;
    if (uplink) {
      // Not awaited, because closing shouldn't wait for the service, and its failure doesn't
      // matter any more.
      if (room.localTracks.size > 0) uplink.doUnpublish().catch(() => undefined);
      uplink.close(reason);
      room.uplinkConnection = null;
      room.networkQuality?.setUplinkConnection(null);
    }
    // Goes over a copy, as unpublishing may alter the set. It runs even without an uplink, so no
    // track is left marked as published.
    for (const track of [...room.localTracks]) track.unpublish();
    room.localTracks.clear();
  }

  async addTrack(track: LocalTrack): Promise<void> {
    const uplink = this.room.uplinkConnection;
    // A track without media has nothing to send and is passed over without an error.
    if (uplink && track.mediaTrack) await track.publish(this.room, uplink.addTrack(track));
  }

  async removeTrack(track: LocalTrack): Promise<void> {
    const uplink = this.room.uplinkConnection;
    if (!uplink || !track.mediaTrack) return;

    // Unlike unpublish, this leaves the uplink open even if no track remains on it.
    track.unpublish();
    await uplink.removeTrack(track);
  }

  async replaceTrack(track: LocalTrack): Promise<void> {
    const uplink = this.room.uplinkConnection;
    if (!uplink || !track.mediaTrack) return;

    const isReplaced = await uplink.replaceTrack(track);
    // Reported only if the uplink really exchanged the track.
    if (isReplaced) innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_REPLACED, { track });
  }

  async setBandWidth(options: BandwidthOptions): Promise<void> {
    const uplink = this.room.uplinkConnection;
    await uplink?.setBandwidth(options);
    // Sent after the new bandwidth is in place; if setting it fails, the settings aren't sent.
    uplink?.sendMediaSettings();
  }

  async tuneSender(track: LocalVideoTrack): Promise<void> {
    await this.room.uplinkConnection?.tuneSender(track);
  }

  async applyProfiles(): Promise<void> {
    await this.room.uplinkConnection?.applyProfiles();
  }

  async enableSmall(isOn: boolean): Promise<void> {
    const uplink = this.room.uplinkConnection;
    const track = uplink?.localMainVideoTrack;
    if (!uplink || !track) return;

    // The small picture gets its bandwidth before it is switched on, so it doesn't start without
    // its limit. Switching off needs none.
    if (isOn && track.small) {
      const { bitrate } = track.small;
      await uplink.setBandwidth({ type: "video", videoType: "small", bandwidth: bitrate });
    }
    await uplink.enableSmall(isOn);
  }

  /** Sends what went over the shared connection over one of its own. */
  async leaveSharedConnection(): Promise<void> {
    const previous = this.room.uplinkConnection;
    if (!previous || !isSharedLink(previous)) return;

    // Read before the close, which may clear them on the previous uplink.
    const {
      localMainAudioTrack,
      localMainVideoTrack,
      localAuxAudioTrack,
      localAuxVideoTrack,
      isMainStreamPublished,
      isAuxStreamPublished,
    } = previous;
    previous.close(CONNECTION_CLOSED_REASON.LOCAL_UNPUBLISH);
    // The room must have let go of its single peer connection by now, or another shared uplink
    // would be made.
    const uplink = this.createUplink();
    if (isMainStreamPublished) {
      await uplink.publish({
        localAudioTrack: localMainAudioTrack,
        localVideoTrack: localMainVideoTrack,
      });
    }
    if (isAuxStreamPublished) {
      await uplink.publish({
        localAudioTrack: localAuxAudioTrack,
        localVideoTrack: localAuxVideoTrack,
        isAuxiliary: true,
      });
    }
  }

  /** A connection that is lost on the way is waited for: who begins to speak in a break is heard after it. */
  private async send(track: LocalTrack): Promise<void> {
    const { room } = this;
    // Remembered so that the catch below can tell whether the room has got another connection
    // during the awaits.
    const { singlePC } = room;
    const uplink = room.uplinkConnection ?? this.createUplink();
    try {
      await singlePC?.waitForPeerConnectionConnected();
      await uplink.publish({
        ...nameTrack(track),
        isAuxiliary: track.isAudio ? track.isScreen : track.streamType === RemoteStreamType.Aux,
      });
    } catch (error) {
      const isConnectionLost =
        singlePC !== room.singlePC || singlePC?.currentState !== ConnectionState.CONNECTED;
      // Tries again only if a shared connection was lost or replaced, the room is still joined and
      // the track is still wanted. An error on a connection that is the same and CONNECTED is a
      // real refusal and goes to the caller.
      if (!singlePC || !isConnectionLost || !room.isJoined || !track.isPublishing) throw error;
      await this.send(track);
    }
  }

  private createUplink(): Uplink {
    const { room } = this;
    const { parts, userId, tinyId } = room;
    const options = { userId, tinyId, room };
    const uplink = room.singlePC
      ? parts.createSharedUplink(options)
      : parts.createOwnUplink({ ...options, signalChannel: room.requireSignalChannel() });
    // Stored before any await, so that a second track published meanwhile finds this uplink and
    // doesn't create another.
    room.uplinkConnection = uplink;
    room.networkQuality?.setUplinkConnection(uplink);

    uplink.on("error", (error) => {
      if (error.code === CoreErrorCode.ICE_TRANSPORT_ERROR) return;
      // Closes first, so listeners of the error find the room without an uplink and its local
      // tracks released.
      if (error.code === CoreErrorCode.UPLINK_RECONNECTION_FAILED) this.closeUplink();
      room.emit("error", error);
    });
    uplink.on("connection-state-changed", (change) =>
      room.emit("media-connection-state-changed", { ...change, userId }),
    );
    uplink.on("firewall-restriction", () => room.emit("firewall-restriction"));
    return uplink;
  }
}

/**
 * Gives the track under the one key that the uplink's publish and unpublish expect for its kind;
 * the other key stays absent.
 */
function nameTrack(track: LocalTrack) {
  return track.isAudio
    ? { localAudioTrack: track as LocalAudioTrack }
    : { localVideoTrack: track as LocalVideoTrack };
}

function describe(track: LocalTrack): string {
  // Sound of any media type but AUDIO is logged as screen sound.
  const isScreenSound = track.isAudio && track.mediaType !== MediaType.AUDIO;
  return `${track.streamType} ${isScreenSound ? "screen " : ""}${track.kind}`;
}
