/*
 * Puts a volume meter into an audio chain: once the meter has loaded, its node is handed to the
 * base class, while readings and decoded sound pass straight through.
 */
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { AudioPipeNode } from "./audio-slot.ts";
import { VolumeMeter } from "./volume-meter.ts";

/** The place of a volume meter in a chain. */
export class VolumeMeterNode extends AudioPipeNode {
  private readonly meter: VolumeMeter;
  private isWanted = false;

  constructor(log: ScopedLogger) {
    super("volumeMeter");
    this.meter = new VolumeMeter(log);
  }

  async init(): Promise<void> {
    this.isWanted = true;
    await this.meter.load();
    // deleteNode may have run while the meter was loading, and load makes its node after that.
    // Such a late node is destroyed here and never joins the chain.
    if (!this.isWanted) this.meter.destroy();
    else if (this.meter.node) this.setNode(this.meter.node);
  }

  override deleteNode(): void {
    this.isWanted = false;
    super.deleteNode();
    this.meter.destroy();
  }

  getInternalAudioLevel(): number {
    return this.meter.getInternalAudioLevel();
  }

  getCalculatedVolume(): number {
    return this.meter.getCalculatedVolume();
  }

  getVolumeDb(): number {
    return this.meter.getVolumeDb();
  }

  /** Plays decoded sound. */
  write(audioData: AudioData): void {
    this.meter.write(audioData);
  }
}
