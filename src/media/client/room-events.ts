/*
 * Listens, from construction on, to a client's room and to the page's devices and permissions, and
 * emits the client's public events from what it hears. Many payloads pass through unchanged, while
 * others are capped, completed or given public stream types. A ban or a room error makes the
 * client leave the room before the event goes out. Changes of what a user publishes also steer the
 * client's remote audio and video handling, ahead of the matching public event.
 */
import { setIsNeedToSchedule } from "../room/schedule.ts";
import { deviceDetector } from "../track/devices.ts";
import type { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode, ErrorCode, ErrorCodeDictionary } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";
import { listenerRegistry } from "../base/listener-registry.ts";
import type { NetworkQualityEvent } from "../quality/network-quality.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { RemoteTrack } from "../track/remote-track.ts";
import type { PublishStateChange } from "../track/user-manager.ts";
import type { PublicStreamType } from "./call-options.ts";
import type { QVMR } from "./media-client.ts";
import { permissionManager, type PermissionStates } from "./permissions.ts";
import { toPublicStreamType, type DeviceChange } from "./public-events.ts";
import { createStatisticsReport, LONGEST_RTT_MS } from "./statistics-report.ts";

/** Turns what happens in the room, and to the page's devices, into the public events of a client. */
export class RoomEvents {
  /**
   * The latest report as the room gave it, without the caps applied for the public event. It is
   * undefined until the first one arrives, and statistics may be created before that.
   */
  private networkQuality: NetworkQualityEvent | undefined;

  constructor(private readonly client: QVMR) {
    // Reads `client.room` at once, so the client must have its room before it creates this object.
    this.listenToRoom();
    this.listenToPage();
  }

  private listenToRoom(): void {
    const { client } = this;
    const { room } = client;
    room.on("peer-join", ({ userId }) => client.emit("remote-user-enter", { userId }));
    room.on("peer-leave", (userId) => client.emit("remote-user-exit", { userId }));
    room.on("banned", (reason) => {
      // The next room may be elsewhere.
      setIsNeedToSchedule(true);
      this.leaveThen(() => client.emit("kicked-out", { reason }));
    });
    room.on("error", (error) =>
      this.leaveThen(() => client.emit("error", RtcError.convertFrom(error))),
    );
    room.on("signal-connection-state-changed", (change) =>
      client.emit("connection-state-changed", change),
    );
    room.on("network-quality", (quality) => {
      // Kept because heartbeat reports arrive separately and their statistics are built with the
      // last known quality.
      this.networkQuality = quality;
      // Both round-trip times are cut off at LONGEST_RTT_MS; smaller values stay as they are.
      client.emit("network-quality", {
        ...quality,
        uplinkRTT: Math.min(quality.uplinkRTT, LONGEST_RTT_MS),
        downlinkRTT: Math.min(quality.downlinkRTT, LONGEST_RTT_MS),
        unreachableUsers: room.unreachableUsers.map((id) => (id === room.userId ? "" : id)),
      });
    });
    // The tracks belong to the user, so their listeners can be added only once the room hands that
    // user over.
    room.on("remote-published", (user) => this.listenToPlayers(user));
    room.on("remote-publish-state-changed", (change) => this.handlePublishState(change));
    room.on("firewall-restriction", () => {
      const extraCode = ErrorCodeDictionary.FIREWALL_RESTRICTION;
      client.emit("error", new RtcError({ code: ErrorCode.OPERATION_FAILED, extraCode }));
    });
    room.on("heartbeat-report", (report) =>
      client.emit("statistics", createStatisticsReport(report, this.networkQuality)),
    );
    room.on("audio-volume", (volumes) => {
      // Looked up on each event, because the microphone track may come and go. The client's own
      // entry leads the list even without a track, with both volumes 0. `volume` is rounded down,
      // so a level of 0.256 gives 25.
      const own = client._localAudio.track;
      const ownVolume = {
        userId: "",
        volume: Math.floor((own?.getAudioLevel() ?? 0) * 100),
        floatVolume: own?.getInternalAudioLevel() ?? 0,
      };
      client.emit("audio-volume", { result: [ownVolume, ...volumes] });
    });
    room.on("first-video-frame", (frame) =>
      client.emit("first-video-frame", {
        ...frame,
        streamType: toPublicStreamType(frame.streamType),
      }),
    );
    room.on("sei-message", (message) => {
      client.emit("sei-message", {
        ...message,
        streamType: toPublicStreamType(message.streamType),
      });
      // The sender's main video track gets the message too. If the sender is no longer in the map
      // this is skipped, though the public event has gone out.
      const sender = room.remotePublishedUserMap.get(message.userId);
      sender?.remoteVideoTrack.updateAlphaRenderInfo(message);
    });
    room.on("sound-alone-changed", (isSoundAlone) =>
      client.emit("sound-alone-changed", { isSoundAlone }),
    );
    room.on("custom-message", (message) => client.emit("custom-message", message));
    room.on("layerData", (data) => client.emit("layerData", data));
    room.on("audio-frame", (frame) => client.emit("audio-frame", frame));
  }

  /** The page outlives the client, which takes these listeners away when it ends. */
  private listenToPage(): void {
    const { client } = this;
    // Type and action are fixed when the listener is added, and the device comes with the event:
    // `tell("camera", "add")` gives a handler that emits `{ type: "camera", action: "add", device
    // }`.
    const tell =
      (type: DeviceChange["type"], action: DeviceChange["action"]) =>
      (device: DeviceChange["device"]) =>
        client.emit("device-changed", { type, action, device });
    // Audio outputs are left out here because `Speaker` emits their `device-changed` events
    // itself.
    listenerRegistry
      .create(client, deviceDetector)
      .add("audioInputAdded", tell("microphone", "add"))
      .add("audioInputRemoved", tell("microphone", "remove"))
      .add("videoInputAdded", tell("camera", "add"))
      .add("videoInputRemoved", tell("camera", "remove"));
    listenerRegistry
      .create(client, permissionManager)
      .add("permission-state-change", (states: PermissionStates) =>
        client.emit("permission-state-change", states),
      );
  }

  /** Whoever hears of the end finds the client outside of the room. */
  private leaveThen(tell: () => void): void {
    // The same function serves success and failure, so the event goes out even if leaving fails.
    // It always comes later, never within the room's own event.
    this.client._exitRoom().then(tell, tell);
  }

  private listenToPlayers(user: Downlink): void {
    const { client } = this;
    const { userId, remoteAudioTrack, remoteVideoTrack, remoteAuxiliaryTrack } = user;
    remoteAudioTrack.on("player-state-changed", (change) =>
      client.emit("audio-play-state-changed", { ...change, userId }),
    );
    for (const track of [remoteVideoTrack, remoteAuxiliaryTrack]) {
      // The track's own stream type is translated once here, so both kinds of event for this track
      // carry the public name.
      const streamType = toPublicStreamType(track.streamType);
      track.on("player-state-changed", (change) =>
        client.emit("video-play-state-changed", { ...change, userId, streamType }),
      );
    }
    for (const track of [remoteAudioTrack, remoteVideoTrack, remoteAuxiliaryTrack]) {
      track.on("error", (error) => this.handlePlayerError(track, error));
    }
  }

  private handlePlayerError(track: RemoteTrack, error: unknown): void {
    // Other playback errors end here without a public event.
    if ((error as Partial<CoreRtcError>).code !== CoreErrorCode.PLAY_NOT_ALLOWED) return;

    const { userId, strMediaType: mediaType } = track;
    // Browsers commonly let blocked playback begin only after a user gesture, so the page gets a
    // function that it can call from a click handler, for instance.
    const resume = () => track.player.resume();
    this.client.emit("autoplay-failed", { userId, mediaType, resume });
  }

  private handlePublishState({ prevMuteState: before, muteState: now }: PublishStateChange): void {
    const { client } = this;
    const { _remoteAudio, _remoteVideo } = client;
    const { userId } = now;
    // Must come before the events below: a page that starts the video again when it becomes
    // available would otherwise meet the old record, and `start` would only warn.
    if (!now.videoAvailable) _remoteVideo.remove({ userId, streamType: "main" });
    if (!now.hasAuxiliary) _remoteVideo.remove({ userId, streamType: "sub" });

    const tellVideo = (streamType: PublicStreamType, isAvailable: boolean) => {
      const video = { userId, streamType };
      // Goes ahead of the public event, so an automatic subscription has already been requested
      // when the page hears of the video.
      if (isAvailable) _remoteVideo.handleAvailable(video);
      else _remoteVideo.handleUnavailable(video);
      client.emit(isAvailable ? "remote-video-available" : "remote-video-unavailable", video);
    };
    // Each kind is compared by itself. If the sound goes from unavailable to available while the
    // video stays available, only `remote-audio-available` is emitted.
    if (before.videoAvailable !== now.videoAvailable) tellVideo("main", now.videoAvailable);
    if (before.audioAvailable !== now.audioAvailable) {
      if (now.audioAvailable) _remoteAudio.handleAvailable(userId);
      else _remoteAudio.handleUnavailable(now);
      client.emit(now.audioAvailable ? "remote-audio-available" : "remote-audio-unavailable", {
        userId,
      });
    }
    if (before.hasAuxiliary !== now.hasAuxiliary) tellVideo("sub", now.hasAuxiliary);
  }
}
