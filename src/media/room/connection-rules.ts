import type { RetrySettings } from "../base/retry.ts";
import { fibonacci } from "../base/waiting.ts";

/*
 * How long the media client waits for a line or an answer, how often it tries again, and how soon.
 * Each rule says whom it concerns. Times are milliseconds.
 */

/** What doesn't come in this time counts as lost. */
export const longestWaits = {
  /** Every request to the service that has no time of its own here. */
  answer: 5000,
  /** Until a socket to the service is open, and until the service greets on it. */
  socket: 10_000,
  greeting: 10_000,
  /** A place in a room. A schedule may say another time. */
  join: 5000,
  /** How many stay when this user leaves, who has hung up already. */
  goodbye: 1000,
  /** Who is in the room. It is asked again soon. */
  userList: 2000,
  /** After a change of rooms: whose media the service sends already. */
  switchedSubscriptions: 5000,
  /** Which of somebody's media are to come. */
  subscription: 10_000,
  /** The other half of a description of media, where each stream has its own connection. */
  description: 10_000,
  /** Until media can flow. */
  mediaConnection: 10_000,
  /** Until media flow on another way, over a relay or without it. Then they go back. */
  relaySwitch: 10_000,
};

/** What a lost media connection needs. */
export interface ReconnectionRule {
  /** After so many in vain it is given up. */
  readonly attempts: number;
  /** Doubles with each attempt. Short at first, for a call waits in silence. */
  readonly firstPause: number;
  readonly longestPause: number;
  /** After more than these, although the service answers, the relay counts as dead: the room is joined anew. */
  readonly attemptsPerRelay: number;
}

const PAUSES = { firstPause: 500, longestPause: 5000 };

/** Everybody in a call: one connection carries all media. It is built anew until the service refuses or the call ends. */
export const sharedConnectionRule: ReconnectionRule = {
  ...PAUSES,
  attempts: Infinity,
  attemptsPerRelay: 6,
};

let ownConnectionAttempts = 30;

/** Those whose browser or network can't do with one connection, and who have one for each stream. */
export const ownConnectionRule: ReconnectionRule = {
  ...PAUSES,
  get attempts() {
    return ownConnectionAttempts;
  },
  attemptsPerRelay: 5,
};

/** Everybody in a call: the socket to the service. It is opened anew until the call ends. */
export const signalSocketRule = {
  pause: 2000,
  /** Browsers tell of a new network when it has yet to learn its ways: so long the pause is a shorter one. */
  newNetwork: { settling: 5000, pause: 300 },
  /** Browsers take so long to notice that media don't come any more. */
  newWay: 10_000,
  /** After so many in vain the addresses may have changed, and are asked for. */
  attemptsPerAddress: 3,
  /** Then an open socket counts as lost: the service speaks every 2 s. */
  longestSilence: 12_000,
};

/** Everybody who enters a room, and first asks where it is. Each host gets its share of the attempts. */
export const scheduleRule = {
  retries: 3,
  timeout: 0,
  retriesPerHost: { main: 1, backup: 2 },
  /** For the answer to each attempt, counted from 1: 2 s, 3 s, 5 s and 8 s. */
  getLongestWait: (attempt: number) => 1000 * fibonacci(2 + attempt),
};

/** Everybody who enters a room: the second time with a new schedule and a new socket. */
export const joinRule: RetrySettings = { retries: 1, timeout: 0 };

/** Those who come back into a room after a loss. While the network comes and goes, one answer in time is enough. */
export const rejoinRule = { attempts: 5 };

/** Those who publish, mute or subscribe, when the service doesn't answer. What is lost with the socket goes out again over the next one, and doesn't count. */
export const mediaRequestRule = { retries: 3 };

/** Those who begin or cease to speak in a live room. */
export const roleRequestRule = { retries: 1 };

/** Those who chose somebody's small or big picture and don't get it; the next list of publishers is the next attempt. */
export const SUBSCRIBE_SMALL_RETRY_COUNT = 10;

/** What the service wants for `ownConnectionRule`. */
export function setRetryCount(count: number): void {
  ownConnectionAttempts = count;
}

/** How long to wait after the given number of attempts. */
export function getReconnectionTimeout(
  count: number,
  { firstPause, longestPause }: Pick<ReconnectionRule, keyof typeof PAUSES> = PAUSES,
): number {
  return Math.min(firstPause * 2 ** Math.max(0, count - 1), longestPause);
}
