/*
 * Holds the record of the current call and turns it into a report when the call ends. A leave, a
 * ban, a hidden page, a failed join or a switch of rooms leads to `report`, which closes the
 * record, puts a fresh one in its place and uploads the old one. The fresh record listens at once
 * and not from the next join on, so what happens before that join, such as opening a camera, is
 * kept. The framework, component, language and connection type belong to the manager and outlast
 * the records.
 */
import { ipv4ToUint32 } from "../../base/bytes.ts";
import { FrameWorkType, UserRole, UserRoleNumber } from "../../base/enums.ts";
import { INNER_EVENT } from "../../base/internal-events.ts";
import { getNumNetworkType } from "../../base/platform/network-type.ts";
import { getDeviceModel, getOsString } from "../../base/platform/system.ts";
import { externalKVStatManager, kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { Scene } from "../../base/scene.ts";
import { convertObjectNumberToInt } from "../../base/text-forms.ts";
import { version } from "../../base/version.ts";
import type { JoinParameters } from "../../room/joining.ts";
import type { RoomOptions } from "../../room/room-base.ts";
import type { Room } from "../../room/room.ts";
import { RoomListener } from "../room-listener.ts";
import { CallTimes, LONGEST_WAIT_MS } from "./call-times.ts";
import { FirstFrames } from "./first-frames.ts";
import { ReceivedQuality } from "./received-quality.ts";
import type { BasicInfo, KeyPointReport } from "./report-record.ts";
import { uploadKeyPointReport, uploadKVStat } from "./report-upload.ts";
import { SentQuality } from "./sent-quality.ts";

const OS_TYPE = 15;
/**
 * `Math.random()` stays below 1, so the product stays below 2 147 483 648 and fits into 32 bits.
 */
const SEQUENCE_NUMBERS = 2 ** 31;

/** Everything that is gathered from one join until its report. */
class CallRecord {
  readonly times: CallTimes;
  readonly firstFrames: FirstFrames;
  readonly received: ReceivedQuality;
  readonly sent: SentQuality;
  /**
   * In milliseconds, filled in at a leave. It stays 0 in the reports of a failed join and of a
   * switch to another room.
   */
  joiningDuration = 0;
  silenceDuration = 0;

  constructor(room: Room) {
    // The order is fixed: FirstFrames needs the times, and ReceivedQuality needs both.
    this.times = new CallTimes(room);
    this.firstFrames = new FirstFrames(room, this.times);
    this.received = new ReceivedQuality(room, this.times, this.firstFrames);
    this.sent = new SentQuality(room);
  }

  /**
   * A record left open would go on gathering from the next call. The figures remain readable, and
   * the report is made from them afterwards.
   */
  close(): void {
    for (const part of [this.times, this.firstFrames, this.received, this.sent]) part.close();
  }
}

/** Tells the report service at the end of each call how it went, from the join to the leave. */
export class KeyPointManager {
  private readonly log: ScopedLogger;
  private readonly listener = new RoomListener(this);
  private frameWorkType: number;
  private component: number;
  private language: number;
  private connectionType: 1 | 2 = 1;
  private call: CallRecord;
  private isDestroyed = false;

  constructor(
    readonly room: Room,
    { frameWorkType, component, language }: RoomOptions,
  ) {
    this.log = room.getLogger().createChild({ id: "kpm" });
    // Here a 0 is replaced too, whereas for the other two options 0 is the default itself.
    this.frameWorkType = frameWorkType || FrameWorkType.WEBRTC;
    this.component = component ?? 0;
    this.language = language ?? 0;
    this.call = new CallRecord(room);
    this.listener
      .on(INNER_EVENT.JOIN_START, this.handleJoinStart)
      .on(INNER_EVENT.JOIN_FAILED, this.handleJoinFailed)
      .on(INNER_EVENT.SWITCH_ROOM_START, this.handleSwitchStart)
      .on(INNER_EVENT.LEAVE_SUCCESS, this.handleLeaveSuccess);
    // The room raises this event itself, outside the inner events, so `listener.close()` doesn't
    // cover it and `destroy` has to take it off with the same three arguments.
    room.on("banned", this.handleLeaveSuccess, this);
    globalThis.addEventListener?.("pagehide", this.handleUnload);
  }

  /** 1 for the shared connection, 2 for one connection per stream. */
  setConnectionType(type: 1 | 2): void {
    this.connectionType = type;
  }

  destroy(): void {
    // A report may still be waiting in the timer of `handleJoinFailed`. It is sent even after
    // this, but the flag keeps it from opening a new record whose listeners nobody would close.
    this.isDestroyed = true;
    this.listener.close();
    this.call.close();
    this.room.off("banned", this.handleLeaveSuccess, this);
    globalThis.removeEventListener?.("pagehide", this.handleUnload);
  }

  private handleJoinStart({ params }: { params: JoinParameters }): void {
    // What a join gives replaces the room's options and stays in force for later joins that leave
    // it out.
    this.frameWorkType = params.frameWorkType ?? this.frameWorkType;
    this.component = params.component ?? this.component;
    this.language = params.language ?? this.language;
  }

  private handleJoinFailed(): void {
    // Whoever hears of the failure after this adds to the same report.
    setTimeout(() => this.report());
  }

  private handleSwitchStart(): void {
    // This has to come first: it ends the record of the old room and puts a new one into `call`,
    // and that one gets the start time.
    this.report();
    this.call.times.beginInNextRoom(Date.now());
  }

  /**
   * As an arrow function it keeps its `this` when the page calls it, and the same reference serves
   * to remove it. Outside a room there is no leave to tell.
   */
  private readonly handleUnload = (): void => {
    if (this.room.isJoined) this.handleLeaveSuccess();
  };

  private handleLeaveSuccess(): void {
    const { call, room } = this;
    const { enter, exit } = call.times;
    exit.uint64_end_time = Date.now();
    // Without an end of entering there is no stay to measure, and both durations remain 0.
    if (enter.uint64_end_time) {
      call.joiningDuration = exit.uint64_end_time - enter.uint64_end_time;
      const silenceStart = room.audioManager.localAudioTrack?.after3aSilenceStartTime;
      // The start of the silence is measured against `performance.now()`, so it has to come from
      // that clock and not from `Date.now()`.
      if (silenceStart) call.silenceDuration = performance.now() - silenceStart;
    }
    this.report();
  }

  /** The next call begins a new record, whatever becomes of this one. What never began isn't told. */
  private report(): void {
    const { call } = this;
    // Closing and replacing come before the check of the start time, so a leave without a join
    // also drops what was gathered until then.
    call.close();
    if (!this.isDestroyed) this.call = new CallRecord(this.room);
    if (!call.times.enter.uint64_start_time) return;

    // Nobody waits for the upload, and a failure must not reach the handler that ended the call.
    // As `upload` is async, an error thrown while the report is put together ends up here as well.
    this.upload(call).catch((error: unknown) =>
      this.log.warn("the report of the call is lost:", error),
    );
  }

  private async upload(call: CallRecord): Promise<void> {
    const report = this.getReportData(call);
    // The sending starts before the first `await`, because a page that is being hidden may not
    // live to see a later step. The counts go out without waiting for the answer to the report.
    const uploading = uploadKeyPointReport(report);
    uploadKVStat(kvStatManager, report, this.log);
    uploadKVStat(externalKVStatManager, report, this.log);
    await uploading;
  }

  private getReportData(call: CallRecord): KeyPointReport {
    // The figures come from the given record, but the user, role, room name and addresses are read
    // from the room as it is at this moment.
    const { room } = this;
    const { enter, exit } = call.times;
    const { clientIp, relayIp, relayPort, endReportExtend, reportToken } = room.getSignalInfo();
    const { ANCHOR, AUDIENCE } = UserRoleNumber;
    // Numbers become integers only here, so means and the random sequence number may be fractions
    // until then. An end of entering 8000 ms after the start is cut to 5000 ms, and an end of 0
    // stays 0.
    return convertObjectNumberToInt<KeyPointReport>({
      uint32_sdk_app_id: room.sdkAppId,
      msg_user_info: {
        str_identifier: room.userId,
        str_tinyid: room.tinyId || "0",
        uint32_role: room.role === UserRole.ANCHOR ? ANCHOR : AUDIENCE,
      },
      msg_basic_info: this.getBasicInfo(call),
      uint32_acc_ip: ipv4ToUint32(relayIp),
      uint32_client_ip: ipv4ToUint32(clientIp),
      uint32_acc_port: relayPort ?? 0,
      uint64_timestamp: Date.now(),
      uint32_seq: Math.random() * SEQUENCE_NUMBERS,
      msg_path_enter_room: {
        ...enter,
        uint64_end_time: Math.min(enter.uint64_end_time, enter.uint64_start_time + LONGEST_WAIT_MS),
      },
      msg_path_exit_room: exit,
      msg_path_recv_video: call.firstFrames.describeVideo(),
      msg_quality_statistics: call.received.describe(),
      str_room_name: room.roomId || "0",
      msg_path_recv_audio: call.firstFrames.describeAudio(),
      uint32_info_client_ip: ipv4ToUint32(clientIp),
      error_code: [],
      msg_local_statistics: call.sent.describe(call.silenceDuration),
      bytes_report_buf_from_0x1: endReportExtend,
      str_user_sig: room.userSig,
      bytes_report_token: reportToken,
    });
  }

  private getBasicInfo({ sent, joiningDuration }: CallRecord): BasicInfo {
    // The navigator and the location may be absent outside a page, so their fields fall back to
    // empty text. The device name falls back to the system's, and a scene other than live is
    // reported as 0.
    return {
      string_sdk_version: version,
      uint32_os_type: OS_TYPE,
      string_device_name: getDeviceModel() || getOsString(),
      string_http_user_agent: globalThis.navigator?.userAgent ?? "",
      string_os_version: getOsString(),
      uint32_avg_rtt: sent.rtt.value,
      uint32_avg_up_loss: sent.loss.value,
      uint32_scene: this.room.scene === Scene.LIVE ? 1 : 0,
      uint32_joining_duration: joiningDuration,
      uint32_networkType: getNumNetworkType(),
      uint32_framework: this.frameWorkType,
      uint32_component: this.component,
      uint32_connection_type: this.connectionType,
      uint32_caller_coding_language: this.language,
      string_domain: globalThis.location?.hostname ?? "",
      uint32_audio_capture_cost: sent.audioCaptureCost,
    };
  }
}
