/** What a thread spends on sending one camera and one voice to one person, roughly. */
const LOAD_OF_VIEW = 0.0035;
/** Sound takes as many packets. */
export const LOAD_OF_PICTURE = LOAD_OF_VIEW / 2;

/** Small calls don't need threads of their own. */
const CALM_LOAD = 0.05;
/** What threads hand each other costs time, too. So a meeting takes another one only when that has so much more left. */
const SHARING_LOAD = 0.2;

export interface EligibleThread {
  readonly isRunning: boolean;
  /** Its port may belong to another program. */
  readonly hasFailed: boolean;
  /** As measured, from 0 to 1. */
  readonly load: number;
  /** For each of its connections the name of the meeting, in which everybody gets what the others send. */
  readonly meetings: readonly string[];
  /** The same for those alone who send something. Whoever has just come may be about to begin. */
  readonly senders: readonly string[];
}

/** The best thread for somebody who joins a meeting comes first: that of the others, unless it is much busier than another. */
export function sortThreads<Thread extends EligibleThread>(
  threads: readonly Thread[],
  meeting: string,
): Thread[] {
  const loads = reckonLoads(threads);
  const effortOf = (thread: Thread) => {
    if (thread.hasFailed) return 2 + loads.get(thread)!;
    const load = thread.isRunning ? loads.get(thread)! : CALM_LOAD;
    return thread.meetings.includes(meeting) ? load : load + SHARING_LOAD;
  };
  return threads.toSorted((one, other) => effortOf(one) - effortOf(other));
}

/** Whether a new call finds a thread that has nearly nothing to do. */
export function isOneCalm(threads: readonly EligibleThread[]): boolean {
  return [...reckonLoads(threads)].some(([{ isRunning }, load]) => isRunning && load < CALM_LOAD);
}

/**
 * What each of the threads has to do, from 0 to 1, once all who are about to send do so. With a meeting, only what that
 * will take is reckoned: of the others, only what they take already.
 */
export function reckonLoads<Thread extends EligibleThread>(
  threads: readonly Thread[],
  meeting?: string,
): Map<Thread, number> {
  const isReckoned = (name: string) => meeting === undefined || name === meeting;
  const senderCounts = new Map<string, number>();
  for (const name of threads.flatMap(({ senders }) => senders).filter(isReckoned)) {
    senderCounts.set(name, (senderCounts.get(name) ?? 0) + 1);
  }
  const reckonLoad = ({ load, meetings, senders }: EligibleThread) => {
    const sent = meetings.reduce((sum, name) => sum + (senderCounts.get(name) ?? 0), 0);
    // Nobody gets what he sends himself.
    const views = sent - senders.filter(isReckoned).length;
    return Math.max(load, views * LOAD_OF_VIEW);
  };
  return new Map(threads.map((thread) => [thread, reckonLoad(thread)]));
}
