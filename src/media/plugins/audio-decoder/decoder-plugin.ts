/*
 * Takes chosen voices out of the room's decode pipeline and decodes them itself. start registers a
 * track and one processor for all of them; the first frame of a track then creates its
 * AudioDecodeContext, which later frames reuse. A track leaves through stop, destroy or its own
 * INIT event, and the processor goes with the last one. The map of decodings is the shared state
 * that decides which frames are taken.
 */
import { AudioCodecPipelineType } from "../../base/enums.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { INIT } from "../../base/state-machine.ts";
import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";
import type { FrameProcessor } from "../../track/frame-pipelines.ts";
import type { RemoteAudioTrack } from "../../track/remote-audio-track.ts";
import type { Plugin, PluginCore } from "../plugin.ts";
import { AudioDecodeContext, decoderKvKey, type DecoderType } from "./decode-context.ts";

interface DecoderOptions {
  track: RemoteAudioTrack;
  /** "auto" leaves the choice to the plug-in, "mock" lets a running decoder fail. */
  type: DecoderType | "auto" | "mock";
  config: AudioDecoderConfig;
}

interface Decoding {
  options: DecoderOptions;
  /** Begins with the first frame. */
  context?: AudioDecodeContext;
  handleTrackEnd(): void;
}

/**
 * Adding and removing must name the same place, so both use this constant.
 */
const PLACE = { type: AudioCodecPipelineType.ENCODE_AND_DECODE };
const MOCKED_FAILURE = 10;

/** Decodes the voices that the browser's own decoder fails at. */
export class QVMRAudioDecoder implements Plugin {
  static readonly Name = "QVMRAudioDecoder";

  private readonly log: ScopedLogger;
  private readonly decodings = new Map<RemoteAudioTrack, Decoding>();

  constructor(private readonly core: PluginCore) {
    this.log = core.log.createChild({ id: this.getAlias() });
  }

  getName(): string {
    return QVMRAudioDecoder.Name;
  }

  getAlias(): string {
    return QVMRAudioDecoder.Name;
  }

  /**
   * Keeps the streams of one person apart: user "anna" with stream "main" gives "annamain".
   */
  getGroup({ track }: DecoderOptions): string {
    return track.userId + track.streamType;
  }

  getValidateRule(): object {
    return { type: "object" };
  }

  start(options: DecoderOptions): void {
    const { track } = options;
    // Called for its exception alone: an unsupported type, "mock" included, fails here before
    // anything is registered.
    decoderKvKey(chooseType(options));
    const handleTrackEnd = () => {
      // The track ended without a call to stop from outside, so the core has to be told that this
      // group is no longer started.
      this.core.clearStarted(this, this.getGroup(options));
      this.stop(options);
    };
    track.once(INIT, handleTrackEnd);
    this.decodings.set(track, { options, handleTrackEnd });
    const { audioManager } = this.core.room;
    audioManager.addDecodeProcessor({ ...PLACE, processor: this.decode });
  }

  update(options: DecoderOptions): void {
    const decoding = this.decodings.get(options.track);
    // Without a context, that is for an unknown track or before its first frame, there is nothing
    // to replace or to fail.
    if (!decoding?.context) return;

    if (options.type === "mock") {
      decoding.context.mock(MOCKED_FAILURE);
      return;
    }
    decoding.context.close("update");
    decoding.context = this.createContext(options);
  }

  stop({ track }: Pick<DecoderOptions, "track">): void {
    const decoding = this.decodings.get(track);
    if (!decoding) return;

    // Otherwise a later INIT of the same track would clear a start that no longer belongs to this
    // decoding.
    track.off(INIT, decoding.handleTrackEnd);
    decoding.context?.close("stop");
    this.decodings.delete(track);
    // The processor serves all tracks. Removing it earlier would send the remaining voices on
    // undecoded.
    if (this.decodings.size === 0) this.core.room.audioManager.removeDecodeProcessor(PLACE);
  }

  destroy(): void {
    // stop deletes from the map during the loop, which a Map's iterator allows.
    for (const track of this.decodings.keys()) this.stop({ track });
  }

  /** Frames that are decoded here go no further. */
  private readonly decode: FrameProcessor = ({ frame, track }): EncodedFrame | undefined => {
    const decoding = this.decodings.get(track as RemoteAudioTrack);
    if (!decoding) return frame;

    // The context lives until stop or update, so its count of restarts spans all frames in
    // between.
    decoding.context ??= this.createContext(decoding.options);
    decoding.context.decodeFrame(frame);
    return undefined;
  };

  private createContext(options: DecoderOptions): AudioDecodeContext {
    const { track, config } = options;
    return new AudioDecodeContext({ type: chooseType(options), config }, track.player, this.log);
  }
}

/**
 * "mock" passes through unchanged; start and update deal with it before a context is made.
 */
function chooseType({ type }: DecoderOptions): DecoderType {
  return type === "auto" ? "webCodecs" : (type as DecoderType);
}
