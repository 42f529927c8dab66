/**
 * Changes the encoded frames of a room apart from the page's own work, in browsers that give them out only
 * here. Messages for pictures wait here until a frame takes them along.
 */
import type { SeiContent } from "../../plugins/sei/sei-unit.ts";
import type { EncodedFrame } from "./encoded-frames.ts";
import { getStep, type StepName } from "./worker-steps.ts";

/**
 * What the page posts to this worker. Requests are handled in the order they arrive, and a later
 * purpose with the same id replaces the earlier one.
 */
export type FrameWorkerRequest =
  | { type: "sei"; data: SeiContent; isMain: boolean; small?: boolean }
  | { type: "ntp-offset"; data: number }
  | { type: "purpose"; id: number; purpose: FramePurpose };

interface Source {
  userId: string;
  streamType: "main" | "auxiliary";
}

/** Whose frames a sender or receiver carries, and what becomes of them. */
export type FramePurpose = { isAudio: boolean; steps: readonly StepName[] } & (
  | ({ isReceiver: true } & Source)
  | { isReceiver: false; isMain: boolean; isSmall: boolean }
);

export type FrameWorkerNotice = Source &
  (
    | { type: "sei"; seiPayloadType: number; data: ArrayBuffer }
    | { type: "dump"; isAudio: boolean; data: ArrayBuffer }
    | { type: "audio-ntp"; data: unknown }
  );

interface TransformEvent extends Event {
  readonly transformer: {
    readonly readable: ReadableStream<EncodedFrame>;
    readonly writable: WritableStream<EncodedFrame>;
    readonly options: { id: number };
  };
}

/**
 * The steps receive these arrays themselves, not copies. Nothing in this module takes messages
 * out, so a step that has used one must remove it from the array it was given.
 */
const waitingMessages = {
  big: [] as SeiContent[],
  small: [] as SeiContent[],
  auxiliary: [] as SeiContent[],
};
/**
 * Keyed by the id that the page gave the transform. Several transforms share this one map.
 */
const purposes = new Map<number, FramePurpose>();
let ntpOffset = 0;

globalThis.onmessage = ({ data: request }: MessageEvent<FrameWorkerRequest>) => {
  if (request.type === "ntp-offset") ntpOffset = request.data;
  else if (request.type === "purpose") purposes.set(request.id, request.purpose);
  else if (!request.isMain) waitingMessages.auxiliary.push(request.data);
  else {
    // A main message marked small goes into both lists, because the big and the small picture are
    // separate streams of frames and each takes its own copy along.
    waitingMessages.big.push(request.data);
    if (request.small) waitingMessages.small.push(request.data);
  }
};

globalThis.addEventListener("rtctransform", (event) => {
  const { readable, writable, options } = (event as TransformEvent).transformer;
  const changes = new TransformStream<EncodedFrame, EncodedFrame>({
    transform(frame, controller) {
      // Looked up anew for each frame, so a changed purpose counts from the next frame on. Until
      // the first one arrives, frames pass unchanged.
      const purpose = purposes.get(options.id);
      const changed = purpose ? change(frame, purpose) : frame;
      if (changed) controller.enqueue(changed);
    },
  });
  // The streams end or break with their connection.
  readable
    .pipeThrough(changes)
    .pipeTo(writable)
    .catch(() => {})
    .finally(() => purposes.delete(options.id));
});

/**
 * Runs the steps in their given order, each on the result of the one before. A step that answers
 * nothing ends the chain and the frame is dropped; an empty list returns the frame as it came.
 */
function change(frame: EncodedFrame, purpose: FramePurpose): EncodedFrame | undefined {
  let changed: EncodedFrame | undefined = frame;
  for (const name of purpose.steps) {
    if (!changed) return undefined;
    // Described again before each step, so that a dump holds the data of the frame as that step
    // gets it, not as it first arrived.
    const details = purpose.isReceiver
      ? describeReceived(changed, purpose)
      : describeSent(changed, purpose);
    changed = getStep(name)({ frame: changed, ...details });
  }
  return changed;
}

function describeSent(
  { data }: EncodedFrame,
  { isAudio, isMain, isSmall }: Extract<FramePurpose, { isReceiver: false }>,
) {
  // With a clock at 1,000,000 and an offset of -250, the step gets 999,750. Sound gets neither
  // messages nor a dump callback here.
  if (isAudio) return { ntp: Date.now() + ntpOffset };

  // The size matters for the main picture alone; the auxiliary one has a single list.
  const mainMessages = isSmall ? waitingMessages.small : waitingMessages.big;
  const streamType = isMain ? "main" : "auxiliary";
  return {
    seiMessageList: isMain ? mainMessages : waitingMessages.auxiliary,
    onDump: () => tell({ type: "dump", isAudio, data, userId: "", streamType }),
  };
}

function describeReceived(
  { data }: EncodedFrame,
  { isAudio, userId, streamType }: Extract<FramePurpose, { isReceiver: true }>,
) {
  const source: Source = { userId, streamType };
  return {
    onDump: () => tell({ type: "dump", isAudio, data, ...source }),
    onAudioFrameNTPTime: (time: unknown) => tell({ type: "audio-ntp", data: time, ...source }),
    onSEI: (messages: SeiContent[]) => {
      // Each message becomes its own notice, in the order the step found them.
      for (const [seiPayloadType, payload] of messages) {
        tell({ type: "sei", seiPayloadType, data: payload, ...source });
      }
    },
  };
}

function tell(notice: FrameWorkerNotice): void {
  // No transfer list is given, so buffers are copied and the frame can still go on with its own
  // data.
  globalThis.postMessage(notice);
}
