import { clockText } from "../base/network-clock.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import { loadAudioWorkletModule, requireAudioContext } from "../track/audio/audio-context.ts";
import type { PluginCore } from "./plugin.ts";
import { scriptAddress } from "./run-time-modules/script-address.ts";
import type { CostReport, SoundCommand, SoundNews } from "./run-time-modules/sound/messages.ts";

interface SoundWorkletOptions {
  processorName: string;
  inputCount: number;
  log: ScopedLogger;
  /** Stands before each line of the log. */
  logPrefix?: string;
  /** From these percentages of a core on, its work is worth a line, or a warning. */
  costLimits: { info: (report: CostReport) => boolean; warn?: (report: CostReport) => boolean };
  handleDump?(samples: Float32Array): void;
}

/** By the module's name. One that fails is forgotten, and asked for again by whoever needs it next. */
const loads = new Map<string, Promise<void>>();

/** Loads a processor of sound, once for the page. */
export function loadSoundModule(
  { fileDownloader }: PluginCore,
  assetsPath: string,
  name: string,
): Promise<void> {
  const load = async () => {
    const address = scriptAddress(assetsPath, name);
    // This one tries again. The context then finds the file in the browser's cache: the page runs no scripts from blobs.
    await fileDownloader.download(address);
    await loadAudioWorkletModule(requireAudioContext(), address);
  };
  const known = loads.get(name);
  if (known) return known;

  const running = load().catch((error: unknown) => {
    loads.delete(name);
    throw error;
  });
  loads.set(name, running);
  return running;
}

/** A processor in a chain of sound, as the page sees it. */
export class SoundWorklet<Settings> {
  readonly node: AudioWorkletNode;

  constructor(private readonly options: SoundWorkletOptions) {
    const { processorName, inputCount: numberOfInputs } = options;
    this.node = new AudioWorkletNode(requireAudioContext(), processorName, { numberOfInputs });
    this.node.port.onmessage = ({ data }: MessageEvent<SoundNews>) => this.handleNews(data);
  }

  send(command: SoundCommand<Settings>): void {
    this.node.port.postMessage(command);
  }

  destroy(): void {
    this.send({ type: "stop" });
    this.node.port.onmessage = null;
  }

  private handleNews(news: SoundNews): void {
    const { log, logPrefix = "", handleDump } = this.options;
    if (news.type === "cost") this.logCost(news);
    else if (news.type === "log") log[news.logLevel](logPrefix + news.value);
    else if (news.type === "dump") handleDump?.(news.value);
  }

  private logCost(report: CostReport): void {
    const { log, logPrefix = "", costLimits } = this.options;
    const { value, max, maxCostTimestamp, hist } = report;
    const time = clockText(new Date(maxCostTimestamp));
    const line = `${logPrefix}avg cost: ${value} max: ${max}(${time}) hist: ${hist.join(" ")}`;
    if (costLimits.warn?.(report)) log.warn(line);
    else if (costLimits.info(report)) log.info(line);
    else log.debug(line);
  }
}
