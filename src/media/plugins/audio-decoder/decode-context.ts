/*
 * Runs a WebCodecs AudioDecoder for one voice, feeding it encoded frames and writing the decoded
 * sound to the player. The constructor starts the first decoder at once. Failures, whether thrown
 * during setup, reported later or mocked, all meet in handleFailure, which counts them, closes the
 * decoder and starts the next until the restarts are used up. After that, frames are still counted
 * but dropped.
 */
import { AudioKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";
import type { RemoteAudioPlayer } from "../../track/players/remote-audio-player.ts";

export type DecoderType = "webCodecs" | "wasm";

export interface DecoderSettings {
  type: DecoderType;
  config: AudioDecoderConfig;
}

/**
 * Replacements after the first decoder, so up to six decoders in a row.
 */
const MAX_RESTARTS = 5;

/** What is counted when a decoder fails. */
const Failure = { SETUP: 2, DECODING: 4, NO_SUCH_DECODER: 6 } as const;

/** Decodes what one person says, and begins again with a new decoder whenever one fails. */
export class AudioDecodeContext {
  private readonly key: number;
  private decoder: AudioDecoder | undefined;
  /**
   * Covers the whole life of the context: a decoder that works for a while doesn't set it back,
   * mock does.
   */
  private restarts = 0;
  private receivedFrames = 0;
  private decodedFrames = 0;

  constructor(
    private readonly settings: DecoderSettings,
    private readonly player: Pick<RemoteAudioPlayer, "setOutput" | "write">,
    private readonly log: ScopedLogger,
  ) {
    this.key = decoderKvKey(settings.type);
    this.startDecoder();
  }

  /** Without a decoder that is ready, the frame is lost. */
  decodeFrame({ data, timestamp }: EncodedFrame): void {
    // Counted before the state is checked, so that the line logged by close also reveals the
    // frames that were lost.
    this.receivedFrames++;
    if (this.decoder?.state !== "configured") return;

    // A newly configured decoder refuses any chunk but a key one. Marking each as key lets a
    // replacement begin with whichever frame comes next.
    this.decoder.decode(new EncodedAudioChunk({ type: "key", data, timestamp }));
  }

  /** Lets the decoder fail, to see what happens then. */
  mock(code: number): void {
    // With a decoder, this uses up one restart like a real failure. Once the restarts have run out
    // there is none, and the call begins afresh with a full set.
    if (this.decoder) {
      this.handleFailure(code, new Error("mocked"));
      return;
    }
    this.restarts = 0;
    this.startDecoder();
  }

  close(reason: string): void {
    const { receivedFrames, decodedFrames } = this;
    this.log.info(`close decoder: ${reason}, decoded ${decodedFrames} of ${receivedFrames} frames`);
    this.closeDecoder();
    kvStatManager.addSuccessEvent({ key: this.key });
    kvStatManager.addSuccessEvent({ key: AudioKVKey.OWN_DECODER_CLOSED });
  }

  private startDecoder(): void {
    const { type, config } = this.settings;
    this.log.info(`decoder type: ${type}`);
    // handleFailure calls this method again, so this type goes through its five restarts at once
    // and ends without a decoder.
    if (type === "wasm") {
      this.handleFailure(Failure.NO_SUCH_DECODER, new Error("there is no such decoder"));
      return;
    }

    // A malformed config throws here, while an unsupported one is reported later through the error
    // callback. Both end in handleFailure.
    try {
      this.decoder = this.createDecoder();
      this.decoder.configure(config);
    } catch (error) {
      this.handleFailure(Failure.SETUP, error);
    }
  }

  private createDecoder(): AudioDecoder {
    // Belongs to this one decoder, so each replacement calls setOutput again with its first sound.
    let isHeard = false;
    const decoder: AudioDecoder = new AudioDecoder({
      output: (sound) => {
        this.decodedFrames++;
        if (!isHeard) this.player.setOutput();
        isHeard = true;
        this.player.write(sound);
      },
      error: (error) => {
        // A late error from a decoder that has been replaced must not close its successor or cost
        // a restart.
        if (decoder === this.decoder) this.handleFailure(Failure.DECODING, error);
      },
    });
    return decoder;
  }

  private handleFailure(code: number, error: unknown): void {
    this.log.error("audio decoder failed", error);
    kvStatManager.addFailedEvent({ key: this.key, error: code });
    // Must come before the restart, which would otherwise overwrite the reference to a decoder
    // that is still open.
    this.closeDecoder();
    if (this.restarts >= MAX_RESTARTS) return;

    this.restarts++;
    this.startDecoder();
  }

  private closeDecoder(): void {
    // One that failed is closed already.
    if (this.decoder && this.decoder.state !== "closed") this.decoder.close();
    this.decoder = undefined;
  }
}

/**
 * Throws for an unknown type, which also makes it usable as a check before anything is started.
 */
export function decoderKvKey(type: string): number {
  if (type === "webCodecs") return AudioKVKey.WEB_CODECS_DECODER;
  if (type === "wasm") return AudioKVKey.WASM_DECODER;
  throw new Error("decoder type not supported");
}
