import { isLostLogin, isNetworkFailure } from "#messaging";
import { delay } from "es-toolkit";

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 10_000;

/** While the line is away or the log-in lost, it is tried until a service has answered, and as long as it is wanted. */
export async function untilAnswered<Answer>(
  request: () => Promise<Answer>,
  isWanted: () => boolean,
): Promise<Answer> {
  for (let pause = FIRST_PAUSE_MS; ; pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
    try {
      return await request();
    } catch (error) {
      if (!isNetworkFailure(error) && !isLostLogin(error)) throw error;

      await delay(pause);
      if (!isWanted()) throw error;
    }
  }
}
