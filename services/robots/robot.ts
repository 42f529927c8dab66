/**
 * A user without an account that answers whoever writes to it. Another one is a folder beside this, and a place in the
 * list in all-robots.ts.
 */
export interface Robot {
  /** Begins with `ROBOT_ID_PREFIX`. People find it by the rest as well. */
  readonly userId: string;
  readonly name: string;
  /**
   * Everybody else waits meanwhile, so it has to be quick whatever is asked. The question is empty when somebody sent
   * something without words. The list of chats shows the answer as it is written: do without marks.
   */
  answer(question: string): string;
}
