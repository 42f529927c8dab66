import { loadAudioWorkletModule, requireAudioContext } from "./audio-context.ts";
import type { TapChunk, TapMessage } from "./pcm-tap.worklet.ts";
import workletAddress from "./pcm-tap.worklet.ts?worker&url";

/** 40 ms of sound: one array, or one for each of two channels. */
export interface PcmFrame {
  /** Empty for the local user. */
  userId: string;
  sampleRate: number;
  channelCount: number;
  data: Float32Array | [Float32Array, Float32Array];
}

const FRAME_SECONDS = 0.04;

let workletReady: Promise<void> | undefined;

/** One person's sound for a tap, whichever track brings it at the time. */
export class TappedSound {
  readonly node = requireAudioContext().createGain();
  private source: AudioNode | undefined;

  constructor(private track: MediaStreamTrack) {
    this.listenTo(track);
  }

  replace(previous: MediaStreamTrack, track: MediaStreamTrack): void {
    if (this.track === previous) this.listenTo(track);
  }

  close(): void {
    this.source?.disconnect();
  }

  private listenTo(track: MediaStreamTrack): void {
    this.source?.disconnect();
    this.track = track;
    this.source = requireAudioContext().createMediaStreamSource(new MediaStream([track]));
    this.source.connect(this.node);
  }
}

/** Everything that the nodes give, one input each. With a port, that gets it and the stream nothing. */
export async function startGetPCM(
  nodes: AudioNode[],
  sampleRate = 48_000,
  channelCount = 1,
  port?: MessagePort,
): Promise<ReadableStream<TapChunk>> {
  const context = requireAudioContext();
  workletReady ??= loadAudioWorkletModule(context, workletAddress);
  await workletReady;

  const tap = new AudioWorkletNode(context, "dumper", {
    numberOfInputs: nodes.length,
    numberOfOutputs: 0,
    channelCountMode: "explicit",
    channelCount,
    processorOptions: { sourceSampleRate: context.sampleRate, targetSampleRate: sampleRate },
  });
  const send = (message: TapMessage, transfer: Transferable[] = []) =>
    tap.port.postMessage(message, transfer);
  if (port) send({ port }, [port]);
  for (const [index, node] of nodes.entries()) node.connect(tap, 0, index);

  return new ReadableStream({
    start(controller) {
      tap.port.onmessage = ({ data }: MessageEvent<TapChunk>) => controller.enqueue(data);
    },
    cancel() {
      // What is still on its way has nowhere to go.
      tap.port.onmessage = null;
      send({ name: "stop" });
      for (const node of nodes) node.disconnect(tap);
      tap.port.close();
    },
  });
}

/** Joins blocks to frames of 40 ms. Whoever gets a frame may keep it. */
export class PcmFrameWriter {
  private readonly frameLength: number;
  private frame: Float32Array[];
  private position = 0;

  constructor(
    private readonly format: Pick<PcmFrame, "userId" | "sampleRate" | "channelCount">,
    private readonly handleFrame: (frame: PcmFrame) => void,
  ) {
    this.frameLength = Math.floor(FRAME_SECONDS * format.sampleRate);
    this.frame = this.createFrame();
  }

  write([channels = []]: TapChunk): void {
    const length = channels[0]?.length ?? 0;
    for (let start = 0; start < length;) {
      const end = Math.min(length, start + this.frameLength - this.position);
      for (const [index, samples] of this.frame.entries())
        samples.set(channels[index]?.subarray(start, end) ?? [], this.position);
      this.position += end - start;
      start = end;
      if (this.position === this.frameLength) this.finishFrame();
    }
  }

  private finishFrame(): void {
    const [first, second] = this.frame;
    this.handleFrame({ ...this.format, data: second ? [first, second] : first });
    this.frame = this.createFrame();
    this.position = 0;
  }

  private createFrame(): Float32Array[] {
    const { channelCount } = this.format;
    return Array.from({ length: channelCount }, () => new Float32Array(this.frameLength));
  }
}
