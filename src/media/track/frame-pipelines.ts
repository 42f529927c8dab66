import type * as contracts from "../base/contracts.ts";
import type { FrameProcessor, Room } from "../base/contracts.ts";

interface PipelineEntry {
  processor: FrameProcessor;
  /** Its place, which is also its turn. */
  type: number;
}

/** What plug-ins do to encoded frames on their way out and in. */
export class FramePipelines implements contracts.FramePipelines {
  readonly encodePipeline: (FrameProcessor | undefined)[] = [];
  readonly decodePipeline: (FrameProcessor | undefined)[] = [];

  constructor(protected readonly room: Room) {}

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
