import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { Downlink } from "./downlink.ts";

const STEP_MS = 100;
const STEP_INTERVAL_MS = 1000;

const IS_JITTER_BUFFER_TARGET_SUPPORTED =
  "RTCRtpReceiver" in globalThis && "jitterBufferTarget" in RTCRtpReceiver.prototype;

/** In milliseconds; what is absent stays as it is. */
export interface PlaybackDelay {
  mainDelay?: number;
  auxDelay?: number;
}

type TunedReceiver = RTCRtpReceiver & { jitterBufferTarget: number | null };

/** Lets received media play later, so that an uneven network isn't heard. The delay grows in steps that nobody notices. */
export class JitterBuffer {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private finish: (() => void) | undefined;

  constructor(
    private readonly downlink: Downlink,
    private readonly log: ScopedLogger,
    private readonly getReceivers: () => RTCRtpReceiver[],
  ) {}

  /** Done when the delays are reached, or when other ones are wanted. */
  setDelay({ mainDelay, auxDelay }: PlaybackDelay): Promise<void> {
    if (!IS_JITTER_BUFFER_TARGET_SUPPORTED) return Promise.resolve();
    if (mainDelay === undefined && auxDelay === undefined) return Promise.resolve();

    this.stop();
    this.log.info(`set jitterBuffer main: ${mainDelay} aux: ${auxDelay}`);
    const { remoteAudioTrack, remoteVideoTrack, remoteAuxiliaryTrack } = this.downlink;
    if (mainDelay !== undefined) {
      remoteAudioTrack.jitterBufferDelay = mainDelay;
      remoteVideoTrack.jitterBufferDelay = mainDelay;
    }
    if (auxDelay !== undefined) {
      remoteAuxiliaryTrack.jitterBufferDelay = auxDelay;
      if (mainDelay === undefined) remoteAudioTrack.jitterBufferDelay = auxDelay;
    }
    return new Promise((resolve) => {
      this.finish = resolve;
      this.step({ mainDelay, auxDelay });
    });
  }

  stop(): void {
    clearTimeout(this.timer);
    this.finish?.();
    this.finish = undefined;
  }

  private step(delay: PlaybackDelay): void {
    try {
      const receivers = this.getReceivers() as TunedReceiver[];
      const areReached = receivers.map((receiver) =>
        raise(receiver, this.getGoal(receiver, delay)),
      );
      if (!areReached.includes(false)) {
        this.stop();
        return;
      }
      this.timer = setTimeout(() => this.step(delay), STEP_INTERVAL_MS);
    } catch (error) {
      this.log.warn("set jitterBuffer delay error:", error);
      this.stop();
    }
  }

  /** The sound goes with the picture, or with the screen when only that one is delayed. */
  private getGoal(
    { track }: RTCRtpReceiver,
    { mainDelay, auxDelay }: PlaybackDelay,
  ): number | undefined {
    const { remoteAudioTrack, remoteAuxiliaryTrack } = this.downlink;
    const isAuxiliary =
      track === remoteAuxiliaryTrack.outMediaTrack ||
      (mainDelay === undefined && track === remoteAudioTrack.outMediaTrack);
    return isAuxiliary ? auxDelay : mainDelay;
  }
}

/** Answers whether the goal is reached. Only 0 lowers a delay. */
function raise(receiver: TunedReceiver, goal: number | undefined): boolean {
  if (goal === undefined) return true;
  if (goal === 0) {
    receiver.jitterBufferTarget = 0;
    return true;
  }

  const target = receiver.jitterBufferTarget ?? 0;
  if (target >= goal) return true;
  receiver.jitterBufferTarget = Math.min(target + STEP_MS, goal);
  return receiver.jitterBufferTarget >= goal;
}
