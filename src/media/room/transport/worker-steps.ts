import { passFrameWithDump } from "../../plugins/debug/frame-dump.ts";
import { decodeSEIFrame, encodeSEIFrame } from "../../plugins/sei/frame-messages.ts";
import type { FrameProcessor } from "../../track/frame-pipelines.ts";

/**
 * What a worker can do to frames. A function can't be sent there, so both sides have this table and name
 * the steps by it: a plug-in that should work in every browser registers functions that stand here.
 */
const STEPS = { encodeSEIFrame, decodeSEIFrame, passFrameWithDump };

export type StepName = keyof typeof STEPS;

export function getStep(name: StepName): FrameProcessor {
  return STEPS[name] as FrameProcessor;
}

export function findStepName(processor: FrameProcessor): StepName | undefined {
  const names = Object.keys(STEPS) as StepName[];
  return names.find((name) => getStep(name) === processor);
}
