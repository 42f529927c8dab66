/*
 * Hooks into the room's video pipeline in both directions. A message given to update waits in a
 * list for its kind of picture until encode puts it in front of such a frame; decode takes
 * messages off incoming frames and emits each as a room event. Where the page can't reach the
 * frames, update posts the message to the worker instead, and the lists stay empty.
 */
import { MediaType, VideoCodecPipelineType } from "../../base/enums.ts";
import { IS_INSERTABLE_STREAM_SUPPORTED } from "../../base/platform/features.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";
import type { FrameProcessor } from "../../track/frame-pipelines.ts";
import type { RemoteTrack } from "../../track/remote-track.ts";
import type { Plugin, PluginCore } from "../plugin.ts";
import { decodeSEIFrame, encodeSEIFrame } from "./frame-messages.ts";
import type { SeiContent } from "./sei-unit.ts";

interface OutgoingMessage {
  buffer: ArrayBuffer;
  options: { seiPayloadType: number; toSubStream?: boolean; small?: boolean };
}

/**
 * Shared by start and stop, so that both name the same place in the pipeline.
 */
const PLACE = { type: VideoCodecPipelineType.SEI };

/**
 * Gives each instance its own log id: sei1, then sei2.
 */
let count = 0;

/** Lets messages travel inside the pictures that are sent, and tells of those that arrive. */
export class SEI implements Plugin {
  static readonly Name = "SEI";
  static readonly autoStart = true;

  private readonly log: ScopedLogger;
  /** By the kind of picture: what waits for its next frame. */
  private readonly waiting = new Map<number, SeiContent[]>([
    [MediaType.BIG_VIDEO, []],
    [MediaType.SMALL_VIDEO, []],
    [MediaType.AUX_VIDEO, []],
  ]);
  /** Some browsers give frames to a worker only, which then keeps the messages too. */
  private readonly encoder: FrameProcessor = IS_INSERTABLE_STREAM_SUPPORTED
    ? (input) => this.encode(input as unknown as { frame: EncodedFrame; mediaType: number })
    : encodeSEIFrame;
  private readonly decoder: FrameProcessor = IS_INSERTABLE_STREAM_SUPPORTED
    ? (input) => this.decode(input as unknown as { frame: EncodedFrame; track: RemoteTrack })
    : (decodeSEIFrame as FrameProcessor);

  constructor(private readonly core: PluginCore) {
    const id = `sei${++count}`;
    this.log = core.log.createChild({ id });
    this.log.info(`[sei] created id=${id}`);
  }

  getName(): string {
    return SEI.Name;
  }

  getAlias(): string {
    return "sei";
  }

  getGroup(): string {
    return "sei";
  }

  getValidateRule(): object {
    return { type: "object" };
  }

  start(): void {
    const { videoManager } = this.core.room;
    videoManager.addEncodeProcessor({ ...PLACE, processor: this.encoder });
    videoManager.addDecodeProcessor({ ...PLACE, processor: this.decoder });
  }

  stop(): void {
    const { videoManager } = this.core.room;
    videoManager.removeEncodeProcessor(PLACE);
    videoManager.removeDecodeProcessor(PLACE);
  }

  /** Sends a message with the next frame. */
  update({ buffer, options }: OutgoingMessage): void {
    const { seiPayloadType, toSubStream = false, small = false } = options;
    const data: SeiContent = [seiPayloadType, buffer];
    // Has to return before the lists: with the frames in the worker, nothing here would empty
    // them.
    if (!IS_INSERTABLE_STREAM_SUPPORTED) {
      const message = { type: "sei", data, isMain: !toSubStream, small };
      this.core.room.scriptTransformWorker?.postMessage(message);
      return;
    }

    this.waiting.get(toSubStream ? MediaType.AUX_VIDEO : MediaType.BIG_VIDEO)!.push(data);
    // With small set, the big and the small picture each carry the message in their next frame
    // with room. For the sub-stream, small is ignored.
    if (small && !toSubStream) this.waiting.get(MediaType.SMALL_VIDEO)!.push(data);
  }

  destroy(): void {
    this.log.debug("destroy");
    this.stop();
  }

  private encode({ frame, mediaType }: { frame: EncodedFrame; mediaType: number }): EncodedFrame {
    // This is the list itself, not a copy: encodeSEIFrame removes what it sends, and what finds no
    // room waits for a later frame. A media type without a list draws on that of the big picture.
    const seiMessageList = this.waiting.get(mediaType) ?? this.waiting.get(MediaType.BIG_VIDEO);
    try {
      return encodeSEIFrame({ frame, seiMessageList });
    } catch (error) {
      // The picture still goes out as it was, since the frame's data is replaced only after all
      // units are built.
      this.log.warn("a message could not be put into a frame", error);
      return frame;
    }
  }

  private decode({ frame, track }: { frame: EncodedFrame; track: RemoteTrack }): EncodedFrame {
    const { userId, streamType } = track;
    return decodeSEIFrame({
      frame,
      // Runs only for frames that begin with a message. A frame with three messages emits three
      // events, in the order in which they were sent.
      onSEI: (messages) => {
        for (const [seiPayloadType, data] of messages) {
          this.core.room.emit("sei-message", { seiPayloadType, data, userId, streamType });
        }
      },
    });
  }
}
