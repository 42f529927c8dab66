/*
 * Repeats a connection attempt until it succeeds, the rule's limit is reached or someone stops it.
 * Each run owns an AbortController whose signal goes through every wait and into the attempt, so
 * stop() can end the loop at any of these points. The attempt counter lives on the instance and
 * goes back to 0 whenever the loop succeeds, gives up or is stopped.
 */
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { delayUnlessAborted, waitFor } from "../../base/waiting.ts";
import { getReconnectionTimeout, type ReconnectionRule } from "../connection-rules.ts";
import { SignalChannelEvent } from "../signal/commands.ts";
import type { SignalChannel } from "../signal/signal-channel.ts";

interface ReconnectionOptions {
  readonly log: ScopedLogger;
  readonly signalChannel: SignalChannel;
  readonly rule: ReconnectionRule;
  /** Builds the connection anew, unless it is told to stop. */
  readonly attempt: (signal: AbortSignal) => Promise<void>;
  /** Whether another attempt may help; without it, it always may. */
  readonly isPassing?: (error: unknown) => boolean;
}

/** Builds a lost connection anew until it works, with growing pauses. While the service can't be reached, it waits. */
export class Reconnection {
  count = 0;
  private running: AbortController | undefined;

  constructor(private readonly options: ReconnectionOptions) {}

  get isRunning(): boolean {
    return this.running !== undefined;
  }

  /** Says what came of it. */
  async run(): Promise<"connected" | "failed" | "stopped"> {
    const running = new AbortController();
    this.running = running;
    try {
      return await this.repeat(running.signal);
    } catch (error) {
      // After a stop, whatever was thrown counts as the stop itself; other errors go on to the
      // caller.
      if (running.signal.aborted) return "stopped";
      throw error;
    }
  }

  stop(): void {
    this.running?.abort();
    this.running = undefined;
    this.count = 0;
  }

  private async repeat(signal: AbortSignal): Promise<"connected" | "failed"> {
    const { log, rule, attempt, isPassing = () => true } = this.options;
    while (true) {
      await this.waitForSignalChannel(signal);
      // With the channel already connected, the wait returns without looking at the signal, so a
      // stop is checked here, before an attempt is counted.
      signal.throwIfAborted();
      this.count++;
      log.warn(`reconnect() trying [${this.count}]`);
      try {
        await attempt(signal);
        // An attempt may finish in spite of a stop; this keeps it from being reported as
        // connected.
        signal.throwIfAborted();
        // This also aborts the signal that the attempt was given, so nothing meant to outlive the
        // attempt may hang on it.
        this.stop();
        return "connected";
      } catch (error) {
        signal.throwIfAborted();
        // With a limit of 3, the first two failures lead to a pause and the third ends the loop.
        // An error that isn't passing ends it at once.
        if (this.count >= rule.attempts || !isPassing(error)) {
          // Logged before stop(), which sets the count back to 0.
          log.error(`reconnect() failed after ${this.count} attempts`, error);
          this.stop();
          return "failed";
        }
      }
      const pause = getReconnectionTimeout(this.count, rule);
      log.warn(`reconnect() timeout, try again after ${pause / 1000}s`);
      await delayUnlessAborted(pause, signal);
    }
  }

  private async waitForSignalChannel(signal: AbortSignal): Promise<void> {
    const { log, signalChannel } = this.options;
    if (signalChannel.isConnected) return;

    log.warn("reconnect() wait signal channel is connected");
    await waitFor(signalChannel, SignalChannelEvent.CONNECTED, { signal });
  }
}
