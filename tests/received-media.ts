import type { Page } from "@playwright/test";

/** Pieces of sound that were played, and those of them that were made up for missing ones. */
export interface ReceivedSound {
  readonly samples: number;
  readonly madeUpSamples: number;
}

/** All that a page has received so far, whoever it came from. */
export interface ReceivedMedia extends ReceivedSound {
  /** By the number of each stream, as the pictures. */
  readonly voices: Readonly<Record<string, ReceivedSound & { readonly energy: number }>>;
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
      voices: {} as Record<string, ReceivedMedia["voices"][string]>,
      pictures: {} as Record<string, number>,
      pictureBytes: 0,
    };
    const reports = await Promise.all(watchedConnections.map((one) => one.getStats()));
    for (const report of reports) {
      for (const entry of report.values() as Iterable<RTCInboundRtpStreamStats>) {
        if (entry.type !== "inbound-rtp") continue;
        if (entry.kind === "audio") {
          const { totalSamplesReceived: samples = 0, concealedSamples: madeUpSamples = 0 } = entry;
          received.samples += samples;
          received.madeUpSamples += madeUpSamples;
          const energy = entry.totalAudioEnergy ?? 0;
          received.voices[entry.ssrc] = { samples, madeUpSamples, energy };
        } else {
          received.pictures[entry.ssrc] = entry.framesDecoded ?? 0;
          received.pictureBytes += entry.bytesReceived ?? 0;
        }
      }
    }
    return received;
  });
}
