/// <reference types="dom-mediacapture-transform" />
import { MULTI_VIDEO_DATA_TYPE } from "../../base/enums.ts";
import { loggerManager } from "../../base/reports/logger.ts";
import type { HeartbeatReport } from "../../quality/heartbeat-record.ts";
import type { Room } from "../room.ts";
import type { BlackVideoNotice, BlackVideoRequest } from "./black-video.worker.ts";

const BITS_IN_KILOBIT = 1000;
/** A picture that takes less may be all black. */
const SUSPICIOUS_BITRATE_KBPS = 10;
const CHECK_TIMEOUT_MS = 30_000;
/** One report comes every two seconds. */
const REPORTS_BETWEEN_CHECKS = 30;

interface WatchOptions {
  /** Another one after each rebuilt connection. */
  getTrack: () => MediaStreamTrack | null | undefined;
  /** Then the picture is black rightly. */
  isMuted: () => boolean;
  /** Whose picture it is. */
  userId: string;
  isUplink: boolean;
  room: Room;
  onBlack: () => void;
}

interface Watch extends WatchOptions {
  /**
   * Counts down only on reports that show the small picture while it isn't muted.
   */
  reportsToSkip: number;
  readonly stopListening: () => void;
}

/** Finds small pictures that are sent and yet all black. One for the page. */
class BlackVideoDetector {
  private readonly log = loggerManager.createLogger({ id: "bvd" });
  private readonly watches = new Map<string, Watch>();
  private worker: Worker | undefined;
  private lastNumber = 0;

  /** Answers the ID that ends the watch, or nothing when this browser can't look into pictures. */
  start(options: WatchOptions): string | undefined {
    const { room, userId } = options;
    // Both are needed for a check: the first turns a track into a stream of frames, the second
    // lets the worker read pixels.
    if (!("MediaStreamTrackProcessor" in globalThis) || !("OffscreenCanvas" in globalThis)) {
      this.log.warn("black video detector not supported");
      return undefined;
    }

    // The number keeps two watches of one user apart, as in anna-1 and anna-2.
    const id = `${userId}-${++this.lastNumber}`;
    // Kept in a variable because off() needs the very function that on() was given.
    const handleReport = (report: HeartbeatReport) => this.handleReport(id, report);
    room.on("heartbeat-report", handleReport);
    this.watches.set(id, {
      ...options,
      reportsToSkip: 0,
      stopListening: () => room.off("heartbeat-report", handleReport),
    });
    return id;
  }

  /**
   * An ID that is undefined or has ended does nothing, so the answer of start() can be passed on
   * unchecked.
   */
  stop(id: string | undefined): void {
    const watch = id === undefined ? undefined : this.watches.get(id);
    if (!id || !watch) return;

    watch.stopListening();
    this.watches.delete(id);
    // Nothing is posted when no check has created the worker yet, and the worker ignores an ID
    // that it doesn't know.
    this.post({ type: "removeTrack", id });
  }

  private handleReport(id: string, report: HeartbeatReport): void {
    const watch = this.watches.get(id);
    const status = watch && findSmallVideo(report, watch);
    // Leaves before the countdown, so reports that come while muted don't use up the pause between
    // checks.
    if (!watch || !status || watch.isMuted()) return;
    if (watch.reportsToSkip > 0) {
      watch.reportsToSkip--;
      return;
    }

    // 8000 bits become 8 kbit, which is below 10 and starts a check. 12000 is enough for a real
    // picture, and 0 means that nothing flows, which is no matter of blackness.
    const bitrate = (status.uint32_video_codec_bitrate ?? 0) / BITS_IN_KILOBIT;
    if (bitrate <= 0 || bitrate >= SUSPICIOUS_BITRATE_KBPS) return;

    // Skipping 30 reports of two seconds puts the next check about a minute away, well after the
    // 30 seconds at which the worker gives up, so checks of one watch don't overlap.
    watch.reportsToSkip = REPORTS_BETWEEN_CHECKS;
    this.log.info(`track bitrate ${bitrate} start check`);
    this.checkOnce(id, watch.getTrack());
  }

  private checkOnce(id: string, track: MediaStreamTrack | null | undefined): void {
    try {
      // Created at the first suspicion and then kept for all watches.
      this.worker ??= this.createWorker();
      // Without a track the constructor throws, and the catch below ends this watch for good.
      const { readable } = new MediaStreamTrackProcessor({ track: track as MediaStreamVideoTrack });
      // A stream can't be copied to a worker, only transferred; from here on the worker alone
      // reads it.
      this.post({ type: "addTrack", id, timeout: CHECK_TIMEOUT_MS, readable }, [readable]);
    } catch (error) {
      this.log.warn("check error:", error);
      this.stop(id);
    }
  }

  private post(request: BlackVideoRequest, handedOver: Transferable[] = []): void {
    this.worker?.postMessage(request, handedOver);
  }

  private createWorker(): Worker {
    const worker = new Worker(new URL("./black-video.worker.ts", import.meta.url), {
      type: "module",
    });
    worker.onmessage = ({ data }: MessageEvent<BlackVideoNotice>) => this.handleNotice(data);
    worker.onerror = ({ message, filename, lineno }) =>
      this.log.warn("worker error:", message, filename || "unknown", lineno || "unknown");
    return worker;
  }

  /**
   * Notices travel between threads and may arrive after stop(), so the watch can be gone. A
   * timeout or an error changes nothing here: the watch goes on and the next check follows after
   * the pause.
   */
  private handleNotice({ type, id, count, message }: BlackVideoNotice): void {
    const watch = this.watches.get(id);
    if (type === "log") this.log.warn(message);
    if (type === "blackCount") this.log.warn(`${watch?.userId ?? id} black count: ${count}`);
    if (type !== "black" || !watch) return;

    // Muted while it was looked at, it is looked at again later.
    if (watch.isMuted()) watch.reportsToSkip = 0;
    else watch.onBlack();
  }
}

export const blackVideoDetector = new BlackVideoDetector();

function findSmallVideo(report: HeartbeatReport, { isUplink, userId }: WatchOptions) {
  // The uplink part holds only this client's own stream, while the downlink part is a list to be
  // searched by user.
  const stream = isUplink
    ? report.msg_up_stream_info
    : report.msg_down_stream_info.find(
        ({ msg_user_info }) => msg_user_info.str_identifier === userId,
      );
  return (stream?.msg_video_status ?? []).find(
    ({ uint32_video_stream_type }) =>
      uint32_video_stream_type === MULTI_VIDEO_DATA_TYPE.MULTI_DATA_SMALL_IMG,
  );
}
