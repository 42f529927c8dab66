import type { Page } from "@playwright/test";

/** All that a page has received so far, whoever it came from. */
export interface ReceivedMedia {
  /** Pieces of sound that were played, and those of them that were made up for missing ones. */
  readonly samples: number;
  readonly madeUpSamples: number;
  /** By the number of each stream. */
  readonly pictures: Readonly<Record<string, number>>;
  readonly pictureBytes: number;
}

declare const watchedConnections: readonly RTCPeerConnection[];

/** Runs in the page before everything else. */
export function watchConnections(): void {
  const connections: RTCPeerConnection[] = [];
  class WatchedConnection extends RTCPeerConnection {
    constructor(configuration?: RTCConfiguration) {
      super(configuration);
      connections.push(this);
    }
  }
  Object.assign(globalThis, {
    watchedConnections: connections,
    RTCPeerConnection: WatchedConnection,
  });
}

/** Of a page that watches its connections. */
export function readReceivedMedia(page: Page): Promise<ReceivedMedia> {
  return page.evaluate(async () => {
    const received = {
      samples: 0,
      madeUpSamples: 0,
      pictures: {} as Record<string, number>,
      pictureBytes: 0,
    };
    const reports = await Promise.all(watchedConnections.map((one) => one.getStats()));
    for (const report of reports) {
      for (const entry of report.values() as Iterable<RTCInboundRtpStreamStats>) {
        if (entry.type !== "inbound-rtp") continue;
        if (entry.kind === "audio") {
          received.samples += entry.totalSamplesReceived ?? 0;
          received.madeUpSamples += entry.concealedSamples ?? 0;
        } else {
          received.pictures[entry.ssrc] = entry.framesDecoded ?? 0;
          received.pictureBytes += entry.bytesReceived ?? 0;
        }
      }
    }
    return received;
  });
}
