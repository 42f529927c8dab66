import type { StatisticsReport } from "#media";

type Stream = "audio" | "main" | "sub";

/** After a first report of 2 s without anything. Shorter breaks pass by themselves. */
const LONGEST_SILENCE_MS = 1500;
/** On the own line something comes many times a second. */
const LONGEST_OWN_SILENCE_MS = 1500;
const EVERYBODY = "*";
const MYSELF = "";

/**
 * Knows whose network is gone: nothing comes of them any more though they speak or film, and the own line works. When
 * nothing at all comes of those who do, it is this user's.
 */
export class LostPeople {
  private readonly streams = new Map<string, Set<Stream>>();
  /** What this user wants to hear and see, by stream and person. What nothing is said of is wanted. */
  private readonly wishes: Readonly<Record<Stream, Map<string, boolean>>> = {
    audio: new Map(),
    main: new Map(),
    sub: new Map(),
  };
  /** Since when nothing has come of those who were received before; Infinity while something does. */
  private silentSince: ReadonlyMap<string, number> = new Map();
  private lost: ReadonlySet<string> = new Set();
  private bytesReceived = 0;
  private mediaBytesReceived = 0;
  private receivedAt = 0;

  /** The empty user ID is this user. */
  has(userID: string): boolean {
    return this.lost.has(userID);
  }

  handleStream(userID: string, stream: Stream, isAvailable: boolean): void {
    const streams = this.streams.get(userID) ?? new Set();
    if (isAvailable) streams.add(stream);
    else streams.delete(stream);
    this.streams.set(userID, streams);
  }

  /** The user ID "*" means everybody. */
  handleWish(userID: string, stream: Stream, isWanted: boolean): void {
    const wishes = this.wishes[stream];
    if (userID === EVERYBODY) wishes.clear();
    wishes.set(userID, isWanted);
  }

  /** Answers whether others are lost than before. */
  handleReport(report: StatisticsReport): boolean {
    const now = Date.now();
    const isLineAlive = this.readLine(report, now);
    let isAnybodyMissed = false;
    const silentSince = new Map<string, number>();
    for (const { userId, audio, video } of report.remoteStatistics) {
      const since = this.silentSince.get(userId);
      const isReceived = [audio, ...video].some(({ bitrate }) => bitrate > 0);
      const streams = [...(this.streams.get(userId) ?? [])];
      const isSending = streams.length > 0;
      const isWanted = streams.some((stream) => this.isWanted(userId, stream));
      isAnybodyMissed ||= since !== undefined && isSending && isWanted;
      // Nobody is to blame while the own line is broken, nor for what this user doesn't want to get.
      const isExcused = since !== undefined && (!isLineAlive || (isSending && !isWanted));
      if (isReceived || isExcused) silentSince.set(userId, Infinity);
      else if (since !== undefined && isSending) silentSince.set(userId, Math.min(since, now));
    }
    this.silentSince = silentSince;
    const silences = [...silentSince].filter(([, since]) => now - since > LONGEST_SILENCE_MS);
    const lost = new Set(silences.map(([userID]) => userID));
    if (isAnybodyMissed && now - this.receivedAt > LONGEST_OWN_SILENCE_MS) lost.add(MYSELF);

    const isNews = lost.size !== this.lost.size || [...lost].some((userID) => !this.has(userID));
    this.lost = lost;
    return isNews;
  }

  reset(): void {
    this.streams.clear();
    for (const wishes of Object.values(this.wishes)) wishes.clear();
    this.silentSince = new Map();
    this.lost = new Set();
    this.bytesReceived = 0;
    this.mediaBytesReceived = 0;
    this.receivedAt = 0;
  }

  /** Answers whether others could be received. Signals alone prove it only to who sends neither sound nor picture. */
  private readLine(report: StatisticsReport, now: number): boolean {
    const { bytesReceived, mediaBytesReceived, localStatistics } = report;
    // A connection that is built anew counts from the beginning.
    const hasReceived = bytesReceived !== this.bytesReceived;
    const hasReceivedMedia = mediaBytesReceived !== this.mediaBytesReceived;
    this.bytesReceived = bytesReceived;
    this.mediaBytesReceived = mediaBytesReceived;
    if (hasReceived) this.receivedAt = now;

    const { audio, video } = localStatistics;
    const isSending = [audio, ...video].some(({ bitrate }) => bitrate > 0);
    return isSending ? hasReceivedMedia : hasReceived;
  }

  private isWanted(userID: string, stream: Stream): boolean {
    const wishes = this.wishes[stream];
    return wishes.get(userID) ?? wishes.get(EVERYBODY) ?? true;
  }
}
