import type { ScopedLogger } from "../../base/reports/logger.ts";

export interface SeiMessage {
  seiPayloadType: number;
  data: ArrayBuffer;
  userId: string;
  streamType: string;
}

export interface DumpedFrame {
  isAudio: boolean;
  data: ArrayBuffer;
  userId: string;
  streamType: string;
}

export type EncodedFrame = RTCEncodedAudioFrame | RTCEncodedVideoFrame;

/** Answers the frame to pass on, or nothing to drop it. */
export type ChangeFrame = (frame: EncodedFrame) => EncodedFrame | undefined;

type Endpoint = RTCRtpSender | RTCRtpReceiver;

interface EncodedStreams {
  readable: ReadableStream<EncodedFrame>;
  writable: WritableStream<EncodedFrame>;
}

/** Lets the frames of a connection be changed between its encoders, its decoders and the network. */
export class EncodedFrames {
  private readonly changes = new Map<Endpoint, ChangeFrame>();
  private pipes = new AbortController();

  constructor(private readonly log: ScopedLogger) {}

  /** Browsers give the frames out only to whoever asks as soon as the sender or receiver exists. */
  open(endpoint: Endpoint): void {
    const { readable, writable } = (
      endpoint as Endpoint & { createEncodedStreams(): EncodedStreams }
    ).createEncodedStreams();
    const changes = new TransformStream<EncodedFrame, EncodedFrame>({
      transform: (frame, controller) => {
        const change = this.changes.get(endpoint);
        const changed = change ? change(frame) : frame;
        if (changed) controller.enqueue(changed);
      },
    });
    const { signal } = this.pipes;
    readable
      .pipeThrough(changes, { signal })
      .pipeTo(writable, { signal })
      .catch((error: unknown) => {
        if (!signal.aborted) this.log.warn("encoded stream error", error);
      });
  }

  /** Takes the place of an earlier change: a sender or receiver may pass to somebody else. */
  setChange(endpoint: Endpoint, change: ChangeFrame): void {
    this.changes.set(endpoint, change);
  }

  /** The connection is gone. */
  close(): void {
    this.pipes.abort();
    this.pipes = new AbortController();
    this.changes.clear();
  }
}
