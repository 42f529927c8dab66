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

/** What each of the threads has to do, from 0 to 1, once all who are there send and see each other. */
export function reckonLoads<Thread extends EligibleThread>(
  threads: readonly Thread[],
): Map<Thread, number> {
  const sizes = countPeople(threads);
  return new Map(threads.map((thread) => [thread, reckonLoad(thread, sizes)]));
}

function reckonLoad({ load, meetings }: EligibleThread, sizes: ReadonlyMap<string, number>) {
  const views = meetings.reduce((sum, meeting) => sum + sizes.get(meeting)! - 1, 0);
  return Math.max(load, views * LOAD_OF_VIEW);
}

function countPeople(threads: readonly EligibleThread[]): Map<string, number> {
  const sizes = new Map<string, number>();
  for (const meeting of threads.flatMap(({ meetings }) => meetings)) {
    sizes.set(meeting, (sizes.get(meeting) ?? 0) + 1);
  }
  return sizes;
}
