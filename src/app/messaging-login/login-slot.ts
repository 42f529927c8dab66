import { isStoredSession, type AppSession } from "../account/session.ts";

interface LoginWork {
  readonly session: AppSession;
  readonly end: Promise<void>;
}

let current: LoginWork | undefined;

/** Work for a session that has ended does not count: it stops when it finds the session gone. */
export function isLoginUnderWay(): boolean {
  return current !== undefined && isStoredSession(current.session);
}

/** Ends with the login under way, whatever comes of it. */
export async function waitForLoginEnd(): Promise<void> {
  await current?.end.catch(() => {});
}

/**
 * One login at a time: joins the one under way, with its failure too, or starts the given work. The work
 * may log in several times and renew the session in between; it must not come back here.
 */
export async function shareLogin(session: AppSession, work: () => Promise<void>): Promise<void> {
  if (current && isLoginUnderWay()) return current.end;

  const own = { session, end: work() };
  current = own;
  try {
    await own.end;
  } finally {
    if (current === own) current = undefined;
  }
}
