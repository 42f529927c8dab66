/** What a plug-in tells the processor that works on its sound. */
export type SoundCommand<Settings> =
  | { type: "enable" }
  | { type: "disable" }
  | { type: "setConfig"; data: Settings }
  | { type: "dump"; data: { enable: boolean } }
  /** Nobody needs the processor any more. */
  | { type: "stop" };

/** What it hears from there. */
export type SoundNews =
  | CostReport
  | { type: "log"; logLevel: "debug" | "info" | "warn" | "error"; value: string }
  | { type: "dump"; value: Float32Array };

/** Of the last seconds, as percentages of one processor core. */
export interface CostReport {
  type: "cost";
  value: number;
  max: number;
  maxCostTimestamp: number;
  hist: number[];
}

export interface EchoSettings {
  aecEnable: 0 | 1;
  /** How much is done against what the filter leaves: from 0, nothing, to 3. */
  aecNlpLevel: number;
}

export interface DenoiserSettings {
  /** Lowers voices that are far from the microphone. */
  enableFarFieldReduce: boolean;
  /** 0 to 1: how near a voice must be, compared with the nearest one lately. */
  farFieldReduceThreshold: number;
}
