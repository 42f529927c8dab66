/**
 * Keeps the stored session's user logged in to the messaging service. Loads engine and client: the login
 * screen comes here through `../account/sign-in.ts`, which does not wait for them.
 */
export { logOut, provideLoginScreen } from "./log-out.ts";
export { logInForHome, logInNewUserForHome, startHome } from "./home-start.ts";
export { watchKickOuts } from "./kick-out.ts";
export { connect, loginImShared, loginImWithRetry } from "./login.ts";
export { isImReady, waitForImReady } from "./readiness.ts";
export { installImReconnect } from "./reconnect-on-return.ts";
export { ensureImReady, recoverImSession, requireImReady } from "./recovery.ts";
