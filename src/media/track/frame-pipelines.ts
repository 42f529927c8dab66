import { Emitter, type EventTable } from "#common";

import type { Room } from "../room/room.ts";
import type { EncodedFrame } from "../room/transport/encoded-frames.ts";

/** Takes a frame with what its place in the pipeline adds, and answers the frame to pass on. */
export type FrameProcessor = (input: {
  frame: EncodedFrame;
  [detail: string]: unknown;
}) => EncodedFrame | undefined;

interface PipelineEntry {
  processor: FrameProcessor;
  /** Its place, which is also its turn. */
  type: number;
}

/** What plug-ins do to encoded frames on their way out and in. */
export class FramePipelines<
  Events extends EventTable<Events> = Record<never, never>,
> extends Emitter<Events> {
  /** By pipeline type; a removed processor leaves its place empty. */
  readonly encodePipeline: (FrameProcessor | undefined)[] = [];
  readonly decodePipeline: (FrameProcessor | undefined)[] = [];

  constructor(protected readonly room: Room) {
    super();
  }

  addEncodeProcessor(entry: PipelineEntry): void {
    this.add(this.encodePipeline, entry);
  }

  addDecodeProcessor(entry: PipelineEntry): void {
    this.add(this.decodePipeline, entry);
  }

  removeEncodeProcessor({ type }: { type: number }): void {
    if (this.encodePipeline[type]) this.encodePipeline[type] = undefined;
  }

  removeDecodeProcessor({ type }: { type: number }): void {
    if (this.decodePipeline[type]) this.decodePipeline[type] = undefined;
  }

  private add(pipeline: (FrameProcessor | undefined)[], { processor, type }: PipelineEntry): void {
    if (pipeline.includes(processor)) return;

    pipeline[type] = processor;
    void this.room.enableInsertableStreams();
  }
}
