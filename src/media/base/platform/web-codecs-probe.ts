/*
 * Finds out by trial which of H.264 and VP8 the page can encode and decode through WebCodecs. For
 * each codec a drawn canvas picture is encoded, and the resulting chunk is fed to a decoder. Both
 * tries run at once and share the canvas and the list of open codecs, while each fills an outcome
 * of its own. `run` reads these outcomes when both tries have ended or the time is up.
 */
import { loggerManager } from "../reports/logger.ts";
import { delay } from "../waiting.ts";
import { isWebCodecsSupported } from "./features.ts";

export interface WebCodecsResult {
  isH264EncodeSupported: boolean;
  isVp8EncodeSupported: boolean;
  isH264DecodeSupported: boolean;
  isVp8DecodeSupported: boolean;
}

interface Outcome {
  encode: boolean;
  decode: boolean;
}

const TIME_LIMIT_MS = 5000;
const SIZE = { width: 320, height: 240 };
const BITRATE = 1_000_000;
/**
 * With "annexb" the stream itself carries the parameter sets, so the decoder can be configured
 * without a description.
 */
const H264 = { codec: "avc1.42E01E", avc: { format: "annexb" } } as const;
const VP8 = { codec: "vp8" } as const;

let result: Promise<WebCodecsResult> | undefined;

/** Encodes and decodes one picture with the page's own codecs. Tried once. */
export function detectWebCodecsSupported(): Promise<WebCodecsResult> {
  // The promise is kept, not its value, so calls made during the probe share it too.
  result ??= new WebCodecsProbe().run();
  return result;
}

class WebCodecsProbe {
  private readonly codecs: (VideoEncoder | VideoDecoder)[] = [];
  private readonly canvas = Object.assign(document.createElement("canvas"), SIZE);
  private frameNumber = 0;

  async run(): Promise<WebCodecsResult> {
    const h264: Outcome = { encode: false, decode: false };
    const vp8: Outcome = { encode: false, decode: false };
    if (isWebCodecsSupported()) {
      const tries = [this.tryCodec("h264", H264, h264), this.tryCodec("vp8", VP8, vp8)];
      // `tryCodec` catches codec errors, so one failing codec doesn't end the race for the other.
      // The limit is for codecs that never answer: if only a decoder hangs, its `encode` is still
      // reported as true.
      await Promise.race([Promise.all(tries), delay(TIME_LIMIT_MS)]);
      // A codec that failed is closed already, and closing it again would throw.
      for (const codec of this.codecs) if (codec.state !== "closed") codec.close();
    }
    return {
      isH264EncodeSupported: h264.encode,
      isVp8EncodeSupported: vp8.encode,
      isH264DecodeSupported: h264.decode,
      isVp8DecodeSupported: vp8.decode,
    };
  }

  /** Writes down what worked as soon as it did: the time may end before the rest. */
  private async tryCodec(
    name: string,
    config: Pick<VideoEncoderConfig, "codec" | "avc">,
    outcome: Outcome,
  ): Promise<void> {
    let chunk: EncodedVideoChunk;
    try {
      chunk = await this.encode({ ...config, ...SIZE, bitrate: BITRATE });
      outcome.encode = true;
    } catch (error) {
      loggerManager.warn(`${name} encoder error:`, error);
      // Without a chunk there is nothing to decode, so both results stay false.
      return;
    }
    try {
      await this.decode(config, chunk);
      outcome.decode = true;
    } catch (error) {
      loggerManager.warn(`${name} decoder error:`, error);
    }
  }

  private encode(config: VideoEncoderConfig): Promise<EncodedVideoChunk> {
    return new Promise((resolve, reject) => {
      const encoder = new VideoEncoder({ output: (chunk) => resolve(chunk), error: reject });
      this.codecs.push(encoder);
      encoder.configure(config);
      this.draw();
      // Follows the drawing without a pause, so the other try can't paint over the shared canvas
      // in between.
      const frame = new VideoFrame(this.canvas, { timestamp: 0 });
      encoder.encode(frame, { keyFrame: true });
      // The encoder holds its own clone, so the frame can be released at once.
      frame.close();
      // `flush` ends after all output was delivered. If a chunk came, the promise is already
      // resolved and this rejection does nothing.
      encoder.flush().then(() => reject(new Error("nothing was encoded")), reject);
    });
  }

  private decode(
    { codec }: Pick<VideoEncoderConfig, "codec">,
    chunk: EncodedVideoChunk,
  ): Promise<void> {
    return new Promise((resolve, reject) => {
      const decoder = new VideoDecoder({
        output: (frame) => {
          frame.close();
          resolve();
        },
        error: reject,
      });
      this.codecs.push(decoder);
      decoder.configure({ codec });
      // A decoder must start with a key frame, which `encode` asked for.
      decoder.decode(chunk);
      decoder.flush().then(() => reject(new Error("nothing was decoded")), reject);
    });
  }

  private draw(): void {
    const context = this.canvas.getContext("2d")!;
    context.fillStyle = `hsl(${this.frameNumber % 360} 50% 50%)`;
    context.fillRect(0, 0, SIZE.width, SIZE.height);
    context.fillStyle = "white";
    context.font = "20px Arial";
    context.fillText(`Frame ${this.frameNumber++}`, 10, 30);
  }
}
