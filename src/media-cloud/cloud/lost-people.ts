import type { StatisticsReport } from "#media";

type Stream = "audio" | "main" | "sub";

/** They come every 2 s, and one alone may fall into a short break. */
const SILENT_REPORTS = 2;

/** Knows whose network is gone: nothing comes of them any more though they speak or film, and the own line works. */
export class LostPeople {
  private readonly streams = new Map<string, Set<Stream>>();
  /** Reports in a row without anything from somebody who was received before. */
  private readonly silences = new Map<string, number>();
  private bytesReceived = 0;

  has(userID: string): boolean {
    return (this.silences.get(userID) ?? 0) >= SILENT_REPORTS;
  }

  handleStream(userID: string, stream: Stream, isAvailable: boolean): void {
    const streams = this.streams.get(userID) ?? new Set();
    if (isAvailable) streams.add(stream);
    else streams.delete(stream);
    this.streams.set(userID, streams);
  }

  handleReport({ bytesReceived, remoteStatistics }: StatisticsReport): void {
    const isLineAlive = bytesReceived > this.bytesReceived;
    this.bytesReceived = bytesReceived;
    for (const { userId, audio, video } of remoteStatistics) {
      const isReceived = [audio, ...video].some(({ bitrate }) => bitrate > 0);
      const silence = this.silences.get(userId);
      if (isReceived) this.silences.set(userId, 0);
      else if (!this.streams.get(userId)?.size) this.silences.delete(userId);
      else if (isLineAlive && silence !== undefined) this.silences.set(userId, silence + 1);
    }
  }

  reset(): void {
    this.streams.clear();
    this.silences.clear();
    this.bytesReceived = 0;
  }
}
