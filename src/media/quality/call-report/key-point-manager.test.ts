/*
 * Drives KeyPointManager with emitted room events under a fake clock and reads the reports that it
 * hands to a stubbed `sendBeacon`. The helpers act out a call in order: `join`, `watchAnna`,
 * `beat`, `leave`. Reports are unzipped and parsed before they are kept, so the assertions see
 * what is really sent. Time passes only where a test advances it, which makes the expected times
 * exact sums.
 */
import { Emitter } from "#common";
import { gunzipSync, strFromU8 } from "fflate";
import { afterEach, beforeEach, expect, it, vi } from "vitest";

import { MediaType } from "../../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import { getMuteStateFromFlag } from "../../base/mute-state.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import { loggerManager } from "../../base/reports/logger.ts";
import type { JoinParameters } from "../../room/joining.ts";
import type { Room } from "../../room/room.ts";
import type { LocalTrack } from "../../track/local-track.ts";
import type { HeartbeatReport } from "../heartbeat-record.ts";
import { KeyPointManager } from "./key-point-manager.ts";
import type { KeyPointReport } from "./report-record.ts";

/**
 * It has to contain the bit that counts as published video, since both Anna's mute state and the
 * publisher list are made from it.
 */
const CAMERA_FLAG = 1;
const START_TIME = 1_800_000_000_000;

/** What left the page: the kind of each report, and what it said. */
const letters: { kind: string | null; report: KeyPointReport }[] = [];
/**
 * When it is false the stub refuses the data, as a browser may, and the report has to take the way
 * over `fetch`.
 */
let isBeaconTaken = true;

beforeEach(() => {
  vi.useFakeTimers({ now: START_TIME });
  letters.length = 0;
  isBeaconTaken = true;
  // The counters are shared by the whole module, so numbers of one test would otherwise turn up in
  // the reports of the next.
  kvStatManager.clear();
  vi.stubGlobal("navigator", {
    sendBeacon(address: string, body: Uint8Array) {
      // The kind of a report is told only in the address, its content only in the gzipped body.
      const { searchParams } = new URL(address);
      const report = JSON.parse(strFromU8(gunzipSync(body))) as KeyPointReport;
      if (isBeaconTaken) letters.push({ kind: searchParams.get("cmdtype"), report });
      return isBeaconTaken;
    },
  });
});
afterEach(() => void vi.useRealTimers());

/**
 * She has no audio track. That works because `beat` gives her an empty audio status, which is
 * sorted out before the track is looked at.
 */
const anna = {
  userId: "anna",
  tinyId: "7",
  role: "anchor",
  muteState: getMuteStateFromFlag(CAMERA_FLAG, "anna"),
  remoteVideoTrack: { isSubscribed: true, streamType: "main", stat: { framesReceived: 0 } },
};

/**
 * The emitter is real because the manager listens on the room for "banned". There is no
 * `badCaseDetector`, so freezes count as 0, and the play time is 60 000 for whatever stream is
 * asked about.
 */
function createRoom(): Room {
  return Object.assign(new Emitter<Record<string, unknown[]>>(), {
    sdkAppId: 1,
    userId: "ben",
    userSig: "secret",
    tinyId: "8",
    role: "anchor",
    roomId: "garden",
    scene: "rtc",
    isJoined: true,
    audioManager: {},
    remotePublishedUserMap: new Map([["anna", anna]]),
    getLogger: () => loggerManager.createLogger({ id: "r" }),
    getSignalInfo: () => ({ clientIp: "1.2.3.4", relayIp: "", reportToken: "token" }),
    callDurationCalculator: { getDuration: () => 60_000 },
  }) as unknown as Room;
}

function join(room: Room): void {
  innerEmitter.emit(INNER_EVENT.JOIN_START, { room, roomId: "", params: {} as JoinParameters });
  // The 8 s are longer than `LONGEST_WAIT_MS`, so the reported end of entering is cut to the start
  // plus 5000.
  vi.advanceTimersByTime(8000);
  innerEmitter.emit(INNER_EVENT.JOIN_SUCCESS, { room });
}

function leave(room: Room): void {
  innerEmitter.emit(INNER_EVENT.LEAVE_SUCCESS, { room, roomId: "garden" });
}

/** Anna was there before, and is seen 2 s after the join. */
function watchAnna(room: Room): void {
  const { muteState } = anna;
  const publishers = [{ userId: "anna", tinyId: "7", flag: CAMERA_FLAG }];
  const change = { prevMuteState: getMuteStateFromFlag(0, "anna"), muteState, flag: CAMERA_FLAG };
  const track = { ...anna.remoteVideoTrack, userId: "anna", isRemote: true, kind: "video", room };
  // Three things must be in place before the picture plays: the list makes Anna one who was there
  // before, the publish state opens her stream figures, and the subscription opens her video path.
  // Audio is wanted as well, but her flag has none, so the audio paths stay empty.
  innerEmitter.emit(INNER_EVENT.RECEIVED_PUBLISHED_USER_LIST, {
    room,
    publishedUserList: publishers,
  });
  innerEmitter.emit(INNER_EVENT.REMOTE_PUBLISH_STATE_CHANGED, { room, ...change });
  innerEmitter.emit(INNER_EVENT.SUBSCRIBE_START, {
    room,
    streamType: "main",
    remotePublishedUser: anna as never,
    subscribeState: { audio: true, video: true, smallVideo: false, auxiliary: false },
  });
  // With the 8 s of the join the picture comes 10 s after the start, which the report cuts to
  // 5000.
  vi.advanceTimersByTime(2000);
  innerEmitter.emit(INNER_EVENT.PLAYER_STATE_CHANGED, {
    type: "video",
    state: "PLAYING",
    reason: "playing",
    track: track as never,
  });
}

function beat(room: Room, receivedFps: number): void {
  const picture = { uint32_video_width: 1280, uint32_video_height: 720 };
  const received = { uint32_video_stream_type: 2, uint32_video_receive_fps: receivedFps };
  // Only some fields of a heartbeat are filled in, and the cast covers the rest.
  const report = {
    msg_device_info: { uint32_audio_capture_cost: 7 },
    msg_up_stream_info: {
      msg_audio_status: { uint32_audio_level: 50_000_000 },
      msg_video_status: [{ ...picture, uint32_video_enc_fps: 15 }],
    },
    msg_down_stream_info: [
      {
        msg_user_info: { str_identifier: "anna" },
        msg_audio_status: {},
        msg_video_status: [received, { ...received, uint32_video_stream_type: 3 }],
      },
    ],
  };
  innerEmitter.emit(INNER_EVENT.HEARTBEAT_REPORT, {
    room,
    report: report as HeartbeatReport,
  });
}

it("tells at the end how the call began and went", () => {
  const room = createRoom();
  const manager = new KeyPointManager(room, {});
  const track = { mediaType: MediaType.BIG_VIDEO, kind: "video" } as LocalTrack;
  const error = new DOMException("too large", "OverconstrainedError");
  // This comes before the join and still belongs to the call, because the manager opens its record
  // when it is constructed.
  innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_CAPTURE_FAILED, { track, error });
  join(room);
  watchAnna(room);
  beat(room, 14);
  // The rates 14 and 17 have a mean of 15.5, which arrives as the integer 15.
  beat(room, 17);
  // Round trips of 20 and 41 have a mean of 30.5, expected as 30.
  for (const rtt of [20, 41]) {
    const downlinks = [{ userId: "anna", rtt, loss: 10, audioDelay: 0, videoDelay: 30 }];
    innerEmitter.emit(INNER_EVENT.NETWORK_QUALITY, { room, uplink: { rtt, loss: 4 }, downlinks });
  }
  // Together with the 2 s in `watchAnna` this makes a joining duration of 62 000.
  vi.advanceTimersByTime(60_000);
  leave(room);

  // The letters are read right after `leave` without waiting, so the test also holds the manager
  // to sending at once, with the call report before the counts.
  const [{ kind, report }, counts] = letters;
  expect([kind, counts?.kind]).toEqual(["jssdk_new_endreport", "jssdk_key_metrics_report"]);
  expect(report).toMatchObject({
    str_room_name: "garden",
    uint32_client_ip: 0x01020304,
    str_user_sig: "secret",
    msg_basic_info: {
      uint32_avg_rtt: 30,
      uint32_avg_up_loss: 4,
      uint32_joining_duration: 62_000,
      uint32_audio_capture_cost: 7,
    },
    msg_path_enter_room: {
      uint64_start_time: START_TIME,
      uint64_end_time: START_TIME + 5000,
      int32_init_camera_ret: 4,
    },
    msg_path_recv_video: [{ uint64_render_first_frame_time: START_TIME + 5000 }],
    msg_path_recv_audio: [],
    msg_quality_statistics: [
      {
        msg_user_info: { str_identifier: "anna", str_tinyid: "7", uint32_role: 20 },
        uint32_video_avg_fps: 15,
        uint32_avg_down_loss: 10,
        uint32_video_render_first: 5000,
        uint32_video_network_p2p_delay: 30,
        uint32_video_play_time: 60_000,
      },
    ],
    msg_local_statistics: {
      uint32_audio_capture_db: 50,
      uint32_video_big_resolution: 83_886_800,
    },
  });
  // The first leave put an empty record in place. It has no start time, so a second leave sends
  // nothing.
  leave(room);
  expect(letters).toHaveLength(2);
  manager.destroy();
});

it("posts a report that the browser doesn't take, and goes on without one that is lost", async () => {
  // The rejection must end in the manager's own handling; otherwise it would surface as an
  // unhandled one and fail the run.
  const post = vi.spyOn(globalThis, "fetch").mockRejectedValue(new Error("Nobody is there."));
  const room = createRoom();
  const manager = new KeyPointManager(room, {});
  isBeaconTaken = false;
  join(room);
  leave(room);
  // The async form lets promises settle between the timers, so the rejected posts can run their
  // course.
  await vi.advanceTimersByTimeAsync(5000);
  expect(post).toHaveBeenCalledTimes(4);
  expect(post.mock.calls[0]).toMatchObject([
    expect.stringContaining("cmdtype=jssdk_new_endreport&gzip=1"),
    { priority: "low" },
  ]);

  isBeaconTaken = true;
  // By now 13 s have passed since the first join. A record carried over from the lost report would
  // show the older start.
  const nextStart = Date.now();
  join(room);
  leave(room);
  expect(letters[0].report.msg_path_enter_room.uint64_start_time).toBe(nextStart);
  manager.destroy();
});

it("tells of each join that failed, and with which code", () => {
  const room = createRoom();
  const manager = new KeyPointManager(room, {});
  // Two different codes show that the first failure doesn't stay behind in the second report.
  for (const code of [70100, 70101]) {
    innerEmitter.emit(INNER_EVENT.JOIN_START, { room, roomId: "", params: {} as JoinParameters });
    innerEmitter.emit(INNER_EVENT.JOIN_RECEIVED_CMD_RES, { room, code });
    // This error carries no code, so the one from the answer before it has to come through.
    innerEmitter.emit(INNER_EVENT.JOIN_FAILED, { room, error: new Error("refused") });
    // The report of a failed join waits for a timer. Without this step the next join would begin
    // in the same record, whose first times and codes are kept.
    vi.advanceTimersByTime(1);
  }
  manager.destroy();
  // This reads the entering path of each letter, so it relies on no letter with counts being among
  // them.
  const codes = letters.map(({ report }) => report.msg_path_enter_room.int32_end_ret);
  expect(codes).toEqual([70100, 70101]);
});
