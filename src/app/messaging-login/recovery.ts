import { refreshUserSig, requireSession } from "../account/account-service.ts";
import { LIMITS } from "./limits.ts";
import { shareLogin } from "./login-slot.ts";
import { loginIm } from "./login.ts";
import { isImReady, waitForImReady } from "./readiness.ts";

/** Logs the stored session's user in unless they are, with a new signature when the stored one does not serve. */
export async function ensureImReady(): Promise<void> {
  const session = requireSession();
  if (isImReady(session.userID)) return;

  await shareLogin(session, async () => {
    try {
      await loginIm(session);
    } catch {
      await renewLogin();
    }
  });
}

/** Fails when the user cannot chat within the limit. */
export async function requireImReady(limitMs: number = LIMITS.REQUIRED_READY_MS): Promise<void> {
  await Promise.race([ensureImReady(), waitForImReady(limitMs)]);
  if (!isImReady()) throw new Error("IM not ready");
}

/** Logs in with a new signature after the messaging service has ended the login. */
export async function recoverImSession(): Promise<void> {
  await shareLogin(requireSession(), renewLogin);
}

async function renewLogin(): Promise<void> {
  await loginIm(await refreshUserSig());
}
