/** What a thread spends on sending one camera and one voice to one person, roughly. */
const LOAD_OF_VIEW = 0.0035;

/** Small calls don't need threads of their own. */
const CALM_LOAD = 0.05;
/** What threads hand each other costs time, too. So a call lives in one, unless that has little time left. */
const SHARED_LOAD = 0.5;
/** As many as the call screens let into a call. Larger meetings take several threads. */
const MAX_PEOPLE_TOGETHER = 9;

export interface EligibleThread {
  readonly isRunning: boolean;
  /** Its port may belong to another program. */
  readonly hasFailed: boolean;
  /** As measured, from 0 to 1. */
  readonly load: number;
  /** For each of its connections the name of the meeting, in which everybody gets what the others send. */
  readonly meetings: readonly string[];
}

/** The best thread for somebody who joins a meeting comes first: that of the others while it has time, else the quietest. */
export function sortThreads<Thread extends EligibleThread>(
  threads: readonly Thread[],
  meeting: string,
): Thread[] {
  const sizes = countPeople(threads);
  const effortOf = (thread: Thread) => {
    const load = reckonLoad(thread, sizes);
    if (thread.hasFailed) return 1 + load;
    if (!thread.isRunning) return CALM_LOAD;
    const near = thread.meetings.filter((other) => other === meeting).length;
    if (near > 0 && near < MAX_PEOPLE_TOGETHER && load < SHARED_LOAD) return -1;
    return load < CALM_LOAD ? 0 : load;
  };
  return threads.toSorted((one, other) => effortOf(one) - effortOf(other));
}

/** Whether a new call finds a thread that has nearly nothing to do. */
export function isOneCalm(threads: readonly EligibleThread[]): boolean {
  const sizes = countPeople(threads);
  return threads.some((thread) => thread.isRunning && reckonLoad(thread, sizes) < CALM_LOAD);
}

/** What somebody who joins will take of a thread. */
export function reckonNewcomer(threads: readonly EligibleThread[], meeting: string): number {
  return (countPeople(threads).get(meeting) ?? 0) * LOAD_OF_VIEW;
}

/** Those who are there may have yet to begin to send. */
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
