/*
 * Measures how far the service's clock is from the page's and hands the offset to the network
 * clock, the transform worker and the room's listeners. A round makes several exchanges at once
 * and averages them. If they disagree or are slow, the offset is applied all the same and another
 * round follows after a pause.
 */
import { setServerTimeOffset } from "../base/network-clock.ts";
import { SignalCommand, type NetworkTimeRequest } from "../protocol/index.ts";
import type { Room } from "./room.ts";
import { SignalResponseEvent } from "./signal/commands.ts";
import type { SignalChannel } from "./signal/signal-channel.ts";

/**
 * Both in milliseconds. A positive offset means that the service's clock is ahead.
 */
interface Exchange {
  rtt: number;
  offset: number;
}

const EXCHANGES = 5;
const MAX_SPREAD_MS = 30;
const MAX_RTT_MS = 50;
const PAUSE_MS = 5000;

/** Sets the page's network clock by the service's, so that people can sing together. */
export class NetworkTime {
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly room: Room) {}

  start(): void {
    const { signalChannel } = this.room;
    if (signalChannel) void this.measure(signalChannel);
  }

  stop(): void {
    clearTimeout(this.timer);
  }

  private async measure(signalChannel: SignalChannel): Promise<void> {
    const log = this.room.getLogger();
    let exchanges: Exchange[];
    try {
      // One failed exchange rejects the whole round: no offset is set and no further round is
      // planned until start is called again.
      exchanges = await Promise.all(
        Array.from({ length: EXCHANGES }, () => exchangeTimes(signalChannel)),
      );
    } catch (error) {
      log.warn("ntp updated failed:", error);
      return;
    }

    const offsets = exchanges.map((exchange) => exchange.offset);
    const offset = getMean(offsets);
    setServerTimeOffset(offset, log);
    this.room.scriptTransformWorker?.postMessage({ type: "ntp-offset", data: offset });
    log.debug(`ntp updated offset: ${offset}`);
    this.room.emit("ntp-time-updated", offset);

    const spread = Math.max(...offsets) - Math.min(...offsets);
    const rtt = getMean(exchanges.map((exchange) => exchange.rtt));
    // Close and quick answers end the measuring. Offsets of 500 to 520 with a mean rtt of 40
    // suffice; a spread of 31 brings another round.
    if (spread <= MAX_SPREAD_MS && rtt <= MAX_RTT_MS) return;
    this.timer = setTimeout(() => this.start(), PAUSE_MS);
  }
}

async function exchangeTimes(signalChannel: SignalChannel): Promise<Exchange> {
  const sent = Date.now();
  const request: NetworkTimeRequest = { clientSendTime: String(sent) };
  const { data: frame } = await signalChannel.sendWaitForResponse({
    command: SignalCommand.UPDATE_NETWORK_TIME,
    data: request,
    responseCommand: SignalResponseEvent.UPDATE_NETWORK_TIME_RESULT,
    enableLog: false,
    addReceiveTime: true,
  });
  const received = frame.receiveTime ?? Date.now();
  const receivedByServer = Number(frame.data.serverRecvTime);
  const sentByServer = Number(frame.data.serverSendTime);
  // Sent at 1000, received there at 1530, answered at 1540 and back at 1050: the rtt is 50 - 10 =
  // 40, the offset (530 + 490) / 2 = 510. The halving assumes that both ways take equally long.
  return {
    rtt: received - sent - (sentByServer - receivedByServer),
    offset: (receivedByServer - sent + (sentByServer - received)) / 2,
  };
}

function getMean(values: number[]): number {
  // Rounds down, also below zero: a mean of -2.5 becomes -3. An empty list would give NaN.
  return Math.floor(values.reduce((sum, value) => sum + value, 0) / values.length);
}
