/*
 * Keeps the times and result codes of entering and leaving a room in two plain records, `enter`
 * and `exit`, which the report code reads directly. Room events drive it: a handler stamps its
 * step, and on the way in `note` keeps the first stamp, where 0 stands for a step that hasn't
 * happened. Failures are merged into `int32_end_ret`, so the code of an early step survives until
 * the join ends, while a success sets it back to 0. Capture events are taken through `onAnyRoom`,
 * so a camera opened before the join counts too.
 */
import { MediaType } from "../../base/enums.ts";
import { INNER_EVENT } from "../../base/internal-events.ts";
import { getErrorCode } from "../../base/reports/counters.ts";
import type { Room } from "../../room/room.ts";
import type { LocalTrack } from "../../track/local-track.ts";
import { RoomListener, type Contents } from "../room-listener.ts";
import type { EnterPath, ExitPath } from "./report-record.ts";

/** A time that took longer says nothing more. */
export const LONGEST_WAIT_MS = 5000;

/** By the names of the platform's errors. */
const CAPTURE_ERROR_CODES: ReadonlyMap<string, number> = new Map([
  ["NotFoundError", 1],
  ["NotAllowedError", 2],
  ["NotReadableError", 3],
  ["OverconstrainedError", 4],
  ["AbortError", 5],
  ["InvalidStateError", 6],
  ["SecurityError", 7],
  ["TypeError", 8],
]);

/** Notes when each step into the room and out of it began and ended, and with which code. Most steps count once. */
export class CallTimes {
  /**
   * A time of 0 means that the step hasn't happened, and `note` relies on it. Capture times,
   * schedule costs and connection costs have no start value here; they appear once their event
   * comes.
   */
  readonly enter: EnterPath = {
    uint64_start_time: 0,
    uint64_send_request_acc_ip_cmd_start_time: 0,
    uint64_send_request_acc_ip_cmd_end_time: 0,
    uint64_send_request_enter_room_cmd_start_time: 0,
    uint64_send_request_enter_room_cmd_end_time: 0,
    uint64_send_first_video_frame_time: 0,
    uint64_recv_userlist_time: 0,
    uint64_end_time: 0,
    int32_send_request_acc_ip_cmd_ret: 0,
    int32_send_request_enter_room_cmd_ret: 0,
    int32_end_ret: 0,
  };
  /**
   * The handlers overwrite these times instead of noting them once, so the last leave counts.
   * `uint64_end_time` is set from outside, by KeyPointManager, when the leave is done.
   */
  readonly exit: ExitPath = {
    uint64_start_time: 0,
    uint64_send_request_exit_room_cmd_start_time: 0,
    uint64_send_request_exit_room_cmd_end_time: 0,
    uint64_end_time: 0,
    int32_send_request_exit_room_cmd_ret: 0,
    int32_end_ret: 0,
  };

  private readonly listener = new RoomListener(this);

  constructor(readonly room: Room) {
    this.listener
      .on(INNER_EVENT.JOIN_START, this.handleJoinStart)
      .on(INNER_EVENT.JOIN_SCHEDULE_SUCCESS, this.handleSchedule)
      .on(INNER_EVENT.JOIN_SIGNAL_CONNECTION_START, this.handleSignalStart)
      .on(INNER_EVENT.JOIN_SIGNAL_CONNECTION_END, this.handleSignalEnd)
      .on(INNER_EVENT.JOIN_SEND_CMD, this.handleJoinSent)
      .on(INNER_EVENT.JOIN_RECEIVED_CMD_RES, this.handleJoinAnswer)
      .on(INNER_EVENT.JOIN_SUCCESS, this.handleJoined)
      .on(INNER_EVENT.JOIN_FAILED, this.handleJoinFailed)
      .on(INNER_EVENT.SWITCH_ROOM_SUCCESS, this.handleSwitched)
      .on(INNER_EVENT.SWITCH_ROOM_FAILED, this.handleSwitchFailed)
      .on(INNER_EVENT.LEAVE_START, this.handleLeaveStart)
      .on(INNER_EVENT.LEAVE_SEND_CMD, this.handleLeaveSent)
      .on(INNER_EVENT.SEND_FIRST_VIDEO_FRAME, this.handleFirstPictureSent)
      .on(INNER_EVENT.RECEIVED_PUBLISHED_USER_LIST, this.handlePublishers)
      .on(INNER_EVENT.SINGLE_CONNECTION_STAT, this.handleConnected)
      .onAnyRoom(INNER_EVENT.LOCAL_TRACK_CAPTURE_START, this.handleCaptureStart)
      .onAnyRoom(INNER_EVENT.LOCAL_TRACK_CAPTURE_SUCCESS, this.handleCaptured)
      .onAnyRoom(INNER_EVENT.LOCAL_TRACK_CAPTURE_FAILED, this.handleCaptureFailed);
  }

  /** The user goes to another room without a new join. */
  beginInNextRoom(time: number): void {
    // A switch has no join event of its own, so one moment serves as the start and as the sending
    // of the command. It needs a fresh record: with an end time left from the earlier join,
    // `handleSwitched` would take the switch for a repetition and skip it.
    this.enter.uint64_start_time = time;
    this.enter.uint64_send_request_enter_room_cmd_start_time = time;
  }

  /**
   * Stops the updates but keeps the values, because the report is built from a record that is
   * already closed.
   */
  close(): void {
    this.listener.close();
  }

  private handleJoinStart(): void {
    this.note("uint64_start_time");
  }

  private handleSchedule({ detailCost }: Contents<"JOIN_SCHEDULE_SUCCESS">): void {
    // Without the details the cost fields stay absent, which differs from a cost of 0.
    if (!detailCost) return;

    Object.assign(this.enter, {
      int32_schedule_cost: detailCost.totalCost,
      int32_schedule_local: detailCost.local,
      int32_schedule_dns: detailCost.dns,
      int32_schedule_tcp: detailCost.tcp,
      int32_schedule_tls: detailCost.tls,
      int32_schedule_request: detailCost.request,
      int32_schedule_response: detailCost.response,
    });
  }

  private handleSignalStart(): void {
    this.note("uint64_send_request_acc_ip_cmd_start_time");
  }

  private handleSignalEnd({ error }: Contents<"JOIN_SIGNAL_CONNECTION_END">): void {
    this.note("uint64_send_request_acc_ip_cmd_end_time");
    if (!error) return;

    // The code goes to the step and to the join as a whole. It is written even if the end time was
    // noted before, so the time belongs to the first attempt and the code to the latest failed
    // one.
    this.enter.int32_send_request_acc_ip_cmd_ret = getErrorCode(error);
    this.enter.int32_end_ret = getErrorCode(error);
  }

  private handleJoinSent(): void {
    this.note("uint64_send_request_enter_room_cmd_start_time");
  }

  private handleJoinAnswer({ code }: Contents<"JOIN_RECEIVED_CMD_RES">): void {
    // A repeated answer changes neither the time nor the code.
    if (!this.note("uint64_send_request_enter_room_cmd_end_time")) return;

    this.enter.int32_send_request_enter_room_cmd_ret = code;
    // An answer of 0 keeps what a failed signal connection left there, while one of 70100 replaces
    // it.
    this.enter.int32_end_ret = code || this.enter.int32_end_ret;
  }

  private handleJoined(): void {
    // Codes of failed attempts before the success are dropped. Once an end is noted, a later
    // success leaves both time and code as they are.
    if (this.note("uint64_end_time")) this.enter.int32_end_ret = 0;
  }

  private handleJoinFailed({ error }: Contents<"JOIN_FAILED">): void {
    const { enter } = this;
    enter.uint64_end_time = Date.now();
    // The first code that isn't 0 wins: the one already merged, then the error's own, then that of
    // the enter command, then that of the signal connection. After an answer of 70100 and a plain
    // `Error` without a code, 70100 stays.
    enter.int32_end_ret ||=
      (error as { code?: number }).code ||
      enter.int32_send_request_enter_room_cmd_ret ||
      enter.int32_send_request_acc_ip_cmd_ret;
  }

  private handleSwitched(): void {
    if (!this.note("uint64_end_time")) return;

    // The switch counts as a single command, so its answer and the end of entering share one time.
    this.enter.uint64_send_request_enter_room_cmd_end_time = this.enter.uint64_end_time;
    this.enter.int32_end_ret = 0;
  }

  private handleSwitchFailed({ error }: Contents<"SWITCH_ROOM_FAILED">): void {
    const now = Date.now();
    // These times are overwritten, not noted, so a failure moves an end that was set before.
    // Without an error the old code stays.
    this.enter.uint64_send_request_enter_room_cmd_end_time = now;
    this.enter.uint64_end_time = now;
    if (error) this.enter.int32_end_ret = getErrorCode(error);
  }

  private handleLeaveStart(): void {
    this.exit.uint64_start_time = Date.now();
  }

  private handleLeaveSent(): void {
    // No answer to the command is listened for here, so its end is put at the moment of sending.
    this.exit.uint64_send_request_exit_room_cmd_start_time = Date.now();
    this.exit.uint64_send_request_exit_room_cmd_end_time = Date.now();
  }

  private handleFirstPictureSent(): void {
    // Without a start there is no join to measure from, and a frame sent before it would take the
    // place that belongs to the first one after it.
    if (this.enter.uint64_start_time) this.note("uint64_send_first_video_frame_time");
  }

  private handlePublishers(): void {
    this.note("uint64_recv_userlist_time");
  }

  private handleConnected({
    stat: { ice, dtls, peerConnection },
  }: Contents<"SINGLE_CONNECTION_STAT">): void {
    // A later connection overwrites these costs, so the last one stands.
    this.enter.int32_ice_cost = ice;
    this.enter.int32_dtls_cost = dtls;
    this.enter.int32_peer_connection_cost = peerConnection;
  }

  private handleCaptureStart({ track }: Contents<"LOCAL_TRACK_CAPTURE_START">): void {
    const device = findDevice(track);
    // Only audio and the big picture have fields in the record; `findDevice` answers undefined for
    // the rest.
    if (device) this.note(`uint64_init_${device}_start_time`);
  }

  private handleCaptured({ track }: Contents<"LOCAL_TRACK_CAPTURE_SUCCESS">): void {
    this.endCapture(track, 0);
  }

  private handleCaptureFailed({ track, error }: Contents<"LOCAL_TRACK_CAPTURE_FAILED">): void {
    // The platform's name for the error decides first: OverconstrainedError gives 4. A name that
    // isn't in the table leaves the code to `getErrorCode`.
    const code = CAPTURE_ERROR_CODES.get((error as Partial<Error>).name ?? "");
    this.endCapture(track, code ?? getErrorCode(error));
  }

  private endCapture(track: LocalTrack, code: number): void {
    const device = findDevice(track);
    // The code is stored only together with the first end time, so the two belong to the same
    // attempt. A camera that fails with 4 and opens later keeps the 4.
    if (device && this.note(`uint64_init_${device}_end_time`)) {
      this.enter[`int32_init_${device}_ret`] = code;
    }
  }

  /** Answers whether it is the first time. */
  private note(step: Extract<keyof EnterPath, `uint64_${string}`>): boolean {
    if (this.enter[step]) return false;

    this.enter[step] = Date.now();
    return true;
  }
}

/**
 * The answers are parts of field names: "camera" leads to `uint64_init_camera_start_time` and
 * `int32_init_camera_ret`.
 */
function findDevice({ mediaType }: LocalTrack): "audio" | "camera" | undefined {
  if (mediaType === MediaType.AUDIO) return "audio";
  return mediaType === MediaType.BIG_VIDEO ? "camera" : undefined;
}
