import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { FramePipelines } from "../../track/frame-pipelines.ts";
import type { Room } from "../room.ts";
import type {
  FramePurpose,
  FrameWorkerNotice,
  FrameWorkerRequest,
} from "./encoded-frames.worker.ts";
import { findStepName, type StepName } from "./worker-steps.ts";

type WithoutSteps<Purpose> = Purpose extends unknown ? Omit<Purpose, "steps"> : never;

type Endpoint = RTCRtpSender | RTCRtpReceiver;

declare class RTCRtpScriptTransform {
  constructor(worker: Worker, options: { id: number });
}

interface FrameWorkerOptions {
  room: Room;
  log: ScopedLogger;
  onNotice: (notice: FrameWorkerNotice) => void;
}

/**
 * Has a room's encoded frames changed in a worker, for browsers that give them out nowhere else. It does
 * what the room's managers do to frames when it begins.
 */
export class FrameWorker {
  readonly worker: Worker;
  private readonly log: ScopedLogger;
  private readonly steps: Record<"sound" | "pictures", ReturnType<FrameWorker["nameSteps"]>>;
  private readonly ids = new WeakMap<Endpoint, number>();
  private lastId = 0;

  constructor({ room, log, onNotice }: FrameWorkerOptions) {
    this.log = log;
    this.steps = {
      sound: this.nameSteps(room.audioManager),
      pictures: this.nameSteps(room.videoManager),
    };
    this.worker = new Worker(new URL("./encoded-frames.worker.ts", import.meta.url), {
      type: "module",
    });
    this.worker.onmessage = ({ data }: MessageEvent<FrameWorkerNotice>) => onNotice(data);
    this.worker.onerror = ({ message }) => log.error("scriptTransformWorker error:", message);
  }

  /** Some browsers do it only for whoever asks as soon as the sender or receiver exists. */
  open(endpoint: Endpoint): void {
    const id = ++this.lastId;
    this.ids.set(endpoint, id);
    Reflect.set(endpoint, "transform", new RTCRtpScriptTransform(this.worker, { id }));
  }

  /** Says whose frames these are. A sender or receiver may pass to somebody else. */
  setPurpose(endpoint: Endpoint, purpose: WithoutSteps<FramePurpose>): void {
    const id = this.ids.get(endpoint);
    if (id === undefined) return;

    const { encode, decode } = purpose.isAudio ? this.steps.sound : this.steps.pictures;
    const steps = purpose.isReceiver ? decode : encode;
    const request: FrameWorkerRequest = { type: "purpose", id, purpose: { ...purpose, steps } };
    this.worker.postMessage(request);
  }

  close(): void {
    this.worker.terminate();
  }

  /** Frames that go out pass the pipeline from its end to its beginning. */
  private nameSteps({ encodePipeline, decodePipeline }: FramePipelines) {
    return {
      encode: this.getNames(encodePipeline).toReversed(),
      decode: this.getNames(decodePipeline),
    };
  }

  private getNames(pipeline: FramePipelines["encodePipeline"]): StepName[] {
    return pipeline.flatMap((processor, type) => {
      const name = processor && findStepName(processor);
      if (processor && !name)
        this.log.warn(`step ${type} for encoded frames can't run in a worker`);
      return name ?? [];
    });
  }
}
