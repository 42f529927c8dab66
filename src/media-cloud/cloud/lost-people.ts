import type { StatisticsReport } from "#media";

type Stream = "audio" | "main" | "sub";

/** Shorter breaks pass by themselves. */
const LONGEST_SILENCE_MS = 3500;

/** Knows whose network is gone: nothing comes of them any more though they speak or film, and the own line works. */
export class LostPeople {
  private readonly streams = new Map<string, Set<Stream>>();
  /** Since when nothing has come of those who were received before. */
  private silentSince: ReadonlyMap<string, number> = new Map();
  private lost: ReadonlySet<string> = new Set();
  private bytesReceived = 0;

  has(userID: string): boolean {
    return this.lost.has(userID);
  }

  handleStream(userID: string, stream: Stream, isAvailable: boolean): void {
    const streams = this.streams.get(userID) ?? new Set();
    if (isAvailable) streams.add(stream);
    else streams.delete(stream);
    this.streams.set(userID, streams);
  }

  handleReport({ bytesReceived, remoteStatistics }: StatisticsReport): void {
    const now = Date.now();
    const isLineAlive = bytesReceived > this.bytesReceived;
    this.bytesReceived = bytesReceived;
    const silentSince = new Map<string, number>();
    for (const { userId, audio, video } of remoteStatistics) {
      const since = this.silentSince.get(userId);
      const isReceived = [audio, ...video].some(({ bitrate }) => bitrate > 0);
      // While the own line is broken, nobody else is to blame.
      const isExcused = since !== undefined && !isLineAlive;
      const isSending = Boolean(this.streams.get(userId)?.size);
      if (isReceived || isExcused) silentSince.set(userId, now);
      else if (since !== undefined && isSending) silentSince.set(userId, since);
    }
    this.silentSince = silentSince;
    const silences = [...silentSince].filter(([, since]) => now - since > LONGEST_SILENCE_MS);
    this.lost = new Set(silences.map(([userID]) => userID));
  }

  reset(): void {
    this.streams.clear();
    this.silentSince = new Map();
    this.lost = new Set();
    this.bytesReceived = 0;
  }
}
