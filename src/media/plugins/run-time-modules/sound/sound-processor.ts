/*
 * Runs in the audio thread, where the browser calls process for each block. While enabled, it
 * mixes each input down to one channel, lets the subclass fill the first output channel and copies
 * that to the others. Commands from the page change the flags that process reads; costs, errors
 * and dumps go back through the same port.
 */
import { CostMeter } from "./cost-meter.ts";
import type { SoundCommand, SoundNews } from "./messages.ts";

const BLOCK_LENGTH = 128;

/** Works on one voice in a call's sound. Switched off, or after a failure, it lets the sound through as it is. */
export abstract class SoundProcessor<Settings> extends AudioWorkletProcessor {
  private isEnabled = false;
  private isStopped = false;
  private isDumping = false;
  private readonly cost = new CostMeter();
  private readonly blocks: Float32Array[] = [];

  constructor() {
    super();
    this.port.onmessage = ({ data }: MessageEvent<SoundCommand<Settings>>) => this.handle(data);
  }

  process(inputs: Float32Array[][], [output]: Float32Array[][]): boolean {
    // False lets the browser drop the node, while true keeps it alive even when no sound comes in.
    if (this.isStopped) return false;

    if (!this.isEnabled) {
      // A mono input thus fills both channels of a stereo output, and an input without channels
      // leaves the output silent.
      for (const [index, channel] of output.entries())
        channel.set(inputs[0][index] ?? inputs[0][0] ?? []);
      return true;
    }

    this.cost.startTurn();
    try {
      const blocks = inputs.map((channels, index) => this.mixDown(channels, index));
      this.improve(blocks, output[0]);
      for (const channel of output.slice(1)) channel.set(output[0]);
    } catch (error) {
      // This also calls end, and later blocks pass unchanged until the next enable.
      this.switch(false);
      this.send({ type: "log", logLevel: "error", value: `sound is left as it is: ${error}` });
    }
    const report = this.cost.endTurn(BLOCK_LENGTH);
    if (report) this.send(report);
    if (this.isDumping) this.send({ type: "dump", value: output[0].slice() });
    return true;
  }

  /** Takes a block of each input, and fills the output. */
  protected abstract improve(inputs: readonly Float32Array[], output: Float32Array): void;

  protected abstract configure(settings: Settings): void;

  protected abstract start(): void;

  /** Frees what the work needs. */
  protected abstract end(): void;

  private handle(command: SoundCommand<Settings>): void {
    if (command.type === "setConfig") this.configure(command.data);
    else if (command.type === "dump") this.isDumping = command.data.enable;
    else this.switch(command.type === "enable");
    this.isStopped = command.type === "stop";
  }

  private switch(isEnabled: boolean): void {
    if (isEnabled === this.isEnabled) return;

    this.isEnabled = isEnabled;
    if (isEnabled) this.start();
    else this.end();
  }

  private mixDown(channels: readonly Float32Array[], input: number): Float32Array {
    // The block is kept per input and refilled, so improve must not hold on to it. Channels are
    // averaged: 0.5 and 0.3 give 0.4.
    const block = (this.blocks[input] ??= new Float32Array(BLOCK_LENGTH));
    block.fill(0);
    for (const channel of channels)
      for (let index = 0; index < block.length; index++)
        block[index] += channel[index] / channels.length;
    return block;
  }

  private send(news: SoundNews): void {
    this.port.postMessage(news);
  }
}
