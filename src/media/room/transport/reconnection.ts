import { getReconnectionTimeout } from "../../base/reconnection-pause.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { SignalChannelEvent } from "../signal/commands.ts";
import type { SignalChannel } from "../signal/signal-channel.ts";

interface ReconnectionOptions {
  readonly log: ScopedLogger;
  readonly signalChannel: SignalChannel;
  /** Builds the connection anew, unless it is told to stop. */
  readonly attempt: (signal: AbortSignal) => Promise<void>;
  /** Gets the failure and how many attempts there were. */
  readonly shouldRetry: (error: unknown, count: number) => boolean;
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
    const { log, attempt, shouldRetry } = this.options;
    const { signal } = running;
    while (true) {
      await this.waitForSignalChannel(signal);
      if (signal.aborted) return "stopped";

      this.count++;
      log.warn(`reconnect() trying [${this.count}]`);
      try {
        await attempt(signal);
        if (signal.aborted) return "stopped";
        this.stop();
        return "connected";
      } catch (error) {
        if (signal.aborted) return "stopped";
        if (!shouldRetry(error, this.count)) {
          log.error(`reconnect() failed after ${this.count} attempts`, error);
          this.stop();
          return "failed";
        }
      }
      const pause = getReconnectionTimeout(this.count);
      log.warn(`reconnect() timeout, try again after ${pause / 1000}s`);
      await waitUnlessAborted(pause, signal);
    }
  }

  stop(): void {
    this.running?.abort();
    this.running = undefined;
    this.count = 0;
  }

  private waitForSignalChannel(signal: AbortSignal): Promise<void> {
    const { log, signalChannel } = this.options;
    if (signalChannel.isConnected || signal.aborted) return Promise.resolve();

    log.warn("reconnect() wait signal channel is connected");
    return new Promise((resolve) => {
      const finish = () => {
        signalChannel.off(SignalChannelEvent.CONNECTED, finish);
        signal.removeEventListener("abort", finish);
        resolve();
      };
      signalChannel.on(SignalChannelEvent.CONNECTED, finish);
      signal.addEventListener("abort", finish);
    });
  }
}

function waitUnlessAborted(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      signal.removeEventListener("abort", finish);
      resolve();
    };
    const timer = setTimeout(finish, ms);
    signal.addEventListener("abort", finish);
  });
}
