/*
 * Listens to one media client from the moment of construction and emits what it says on the cloud,
 * under the cloud's event names and with its order of arguments. Some events only change their
 * names; others first pass through the part that keeps state for them, such as the screen share,
 * the device choices or the lost people. Network quality is put together from two sources: the
 * last statistics say whom to rate, and the last measurement says how well. Either source can
 * therefore cause an onNetworkQuality, and reset() has to forget both before another room.
 */
import type { Emitter } from "#common";
import type { ClientEvents, QVMR } from "#media";

import { ExitRoomReason } from "../types/codes.ts";
import { QVMRQuality, QVMRVideoStreamType } from "../types/enumerations.ts";
import type { QVMRCloudEvents } from "../types/events.ts";
import { QVMRQualityInfo } from "../types/records.ts";
import type { DeviceChoice } from "./device-choice.ts";
import type { LostPeople } from "./lost-people.ts";
import type { RoomEntrance } from "./room-entrance.ts";
import type { ScreenShare } from "./screen-share.ts";
import { toCloudStatistics } from "./statistics.ts";

interface CloudParts {
  readonly cloud: Emitter<QVMRCloudEvents>;
  readonly devices: Readonly<Record<"camera" | "microphone" | "speaker", DeviceChoice>>;
  readonly screenShare: ScreenShare;
  readonly entrance: RoomEntrance;
  readonly lostPeople: LostPeople;
}

/**
 * The first argument of a client event, which for the events handled here is a single record.
 */
type Change<Name extends keyof ClientEvents> = ClientEvents[Name][0];

const { QVMRVideoStreamTypeBig, QVMRVideoStreamTypeSub } = QVMRVideoStreamType;

/** What carries the voice alone is bad for a call with pictures. */
const POOR_LINE = QVMRQuality.QVMRQuality_Bad;
/**
 * Compared directly with the client's own level, which works because both scales use the same
 * numbers.
 */
const DISCONNECTED = QVMRQuality.QVMRQuality_Down;

/** Turns what the media client tells of its room into the events of a media cloud. */
export class MediaEvents {
  /** Whom the last statistics spoke of. */
  private remoteUserIDs: readonly string[] = [];
  /**
   * Kept so that somebody's loss or return, found in the statistics, can be told at once with the
   * last measured levels.
   */
  private networkQuality: Change<"network-quality"> | undefined;

  /**
   * Nothing here unsubscribes, so a second instance on the same client would make the cloud tell
   * everything twice.
   */
  constructor(
    client: QVMR,
    private readonly parts: CloudParts,
  ) {
    const { cloud, devices, screenShare, lostPeople } = parts;
    client
      .on("error", ({ code, message }) => cloud.emit("onError", code, message))
      .on("remote-user-enter", ({ userId }) => cloud.emit("onRemoteUserEnterRoom", userId))
      .on("remote-user-exit", ({ userId }) => cloud.emit("onRemoteUserLeaveRoom", userId))
      .on("remote-audio-available", ({ userId }) => this.tellAudio(userId, true))
      .on("remote-audio-unavailable", ({ userId }) => this.tellAudio(userId, false))
      .on("remote-video-available", (video) => this.tellVideo(video, true))
      .on("remote-video-unavailable", (video) => this.tellVideo(video, false))
      .on("audio-volume", ({ result }) => cloud.emit("onUserVoiceVolume", result, result.length))
      .on("audio-play-state-changed", ({ userId, state }) => {
        if (state === "PLAYING") cloud.emit("onFirstAudioFrame", userId);
      })
      .on("first-video-frame", ({ userId, streamType, width, height }) =>
        cloud.emit("onFirstVideoFrame", userId, streamType, width, height),
      )
      .on("autoplay-failed", (failure) => cloud.emit("onAutoPlayFailed", failure))
      .on("publish-state-changed", (change) => this.handlePublishState(change))
      .on("screen-share-stopped", () => {
        // The share hears of its end before the cloud's listeners do, so a listener that asks for
        // the next share meets a state that is already up to date.
        screenShare.handleStopped();
        cloud.emit("onScreenCaptureStopped", 0);
      })
      .on("device-changed", ({ type, action, device }) => {
        if (action === "active") devices[type].handleActive(device);
      })
      .on("kicked-out", ({ reason }) =>
        cloud.emit(
          "onExitRoom",
          reason === "room_disband" ? ExitRoomReason.roomDisband : ExitRoomReason.banned,
        ),
      )
      .on("connection-state-changed", (change) => this.handleConnectionState(change))
      .on("statistics", (report) => {
        // Has to come before tellNetworkQuality below, which rates whoever is in this list.
        this.remoteUserIDs = report.remoteStatistics.map(({ userId }) => userId);
        cloud.emit("onStatistics", toCloudStatistics(report));
        if (lostPeople.handleReport(report)) this.tellNetworkQuality();
      })
      .on("network-quality", (quality) => {
        this.networkQuality = quality;
        this.tellNetworkQuality();
      })
      .on("sei-message", (message) => {
        // Each byte becomes one character: 104 and 105 give "hi". The text is needed because
        // JSON.stringify writes the ArrayBuffer in `data` as {}.
        const stringData = String.fromCharCode(...new Uint8Array(message.data));
        cloud.emit("onRecvSEIMsg", message.userId, JSON.stringify({ ...message, stringData }));
      })
      .on("sound-alone-changed", ({ isSoundAlone }) =>
        cloud.emit("onSoundAloneChanged", isSoundAlone),
      )
      .on("custom-message", ({ userId, cmdId, seq, data }) =>
        cloud.emit("onRecvCustomCmdMsg", userId, cmdId, seq, data),
      );
  }

  /** Whoever is in the next room is not known yet. */
  reset(): void {
    this.remoteUserIDs = [];
    // Without a measurement tellNetworkQuality stays silent, so statistics of the next room can't
    // be told with levels of the last one.
    this.networkQuality = undefined;
    this.parts.lostPeople.reset();
  }

  private tellAudio(userID: string, isAvailable: boolean): void {
    this.parts.lostPeople.handleStream(userID, "audio", isAvailable);
    this.parts.cloud.emit("onUserAudioAvailable", userID, isAvailable);
  }

  private tellVideo(
    { userId, streamType }: Change<"remote-video-available">,
    isAvailable: boolean,
  ): void {
    this.parts.lostPeople.handleStream(userId, streamType, isAvailable);
    // A stream that isn't "sub" counts as the main picture.
    const event = streamType === "sub" ? "onUserSubStreamAvailable" : "onUserVideoAvailable";
    this.parts.cloud.emit(event, userId, isAvailable);
  }

  private handlePublishState({ mediaType, state }: Change<"publish-state-changed">): void {
    if (state !== "started") return;

    const { cloud } = this.parts;
    if (mediaType === "audio") cloud.emit("onSendFirstLocalAudioFrame");
    if (mediaType === "video") cloud.emit("onSendFirstLocalVideoFrame", QVMRVideoStreamTypeBig);
    if (mediaType === "screen") cloud.emit("onSendFirstLocalVideoFrame", QVMRVideoStreamTypeSub);
  }

  private handleConnectionState({ prevState, state }: Change<"connection-state-changed">): void {
    const { cloud, entrance } = this.parts;
    // Without this check, a client that goes from DISCONNECTED to CONNECTING before the user is
    // inside would be told as a reconnect.
    if (!entrance.isInside) return;

    // The client reconnects to a room that it is in; after an entry that was lost, too, it connects.
    const isTrying = (one: string) => one === "RECONNECTING" || one === "CONNECTING";
    // CONNECTED, DISCONNECTED, RECONNECTING, CONNECTED tells lost, trying and recovered, one for
    // each step. A step straight from CONNECTED to RECONNECTING tells nothing by itself, only the
    // recovery that follows.
    if (prevState === "CONNECTED" && state === "DISCONNECTED") cloud.emit("onConnectionLost");
    if (prevState === "DISCONNECTED" && isTrying(state)) cloud.emit("onTryToReconnect");
    if (isTrying(prevState) && state === "CONNECTED") cloud.emit("onConnectionRecovery");
  }

  /** How well the others are received is measured for all of them together, unless nothing comes of somebody. */
  private tellNetworkQuality(): void {
    if (!this.networkQuality) return;

    const { uplinkNetworkQuality, downlinkNetworkQuality, isLinePoor, unreachableUsers } =
      this.networkQuality;
    const { cloud, lostPeople } = this.parts;
    // The empty ID is this user's own entry. A poor line excuses the silence of others but not of
    // this one, and whoever is listed as unreachable is down in either case.
    const rate = (userID: string, measured: number) => {
      // A poor line leaves out pictures and voices: who doesn't come over it may have a good one.
      const isMissed = lostPeople.has(userID) && (userID === "" || !isLinePoor);
      const isLost = isMissed || unreachableUsers.includes(userID);
      return new QVMRQualityInfo(
        userID,
        isLost ? QVMRQuality.QVMRQuality_Down : toQuality(measured),
      );
    };
    // The worst level wins. With an uplink of 1, a poor line makes it 4 and a downlink of 6 makes
    // it 6, while a downlink of 3 leaves it at 1.
    const ownLevels = [
      uplinkNetworkQuality,
      isLinePoor ? POOR_LINE : 0,
      // All the others come by the same line.
      downlinkNetworkQuality === DISCONNECTED ? DISCONNECTED : 0,
    ];
    // Of who can't be reached there are no statistics.
    const others = new Set([...this.remoteUserIDs, ...unreachableUsers.filter(Boolean)]);
    // The Set names somebody once who is both in the statistics and unreachable. With ben in the
    // statistics, dora unreachable and a downlink of 3, ben gets 3 and dora gets 6.
    cloud.emit(
      "onNetworkQuality",
      rate("", Math.max(...ownLevels)),
      [...others].map((userID) => rate(userID, downlinkNetworkQuality)),
    );
  }
}

/** Both count from 0, unknown, to 6, down. */
function toQuality(level: number): QVMRQuality {
  return level;
}
