/**
 * Keeps the stored session's user logged in to the messaging service. Loads engine and client: the login
 * screen comes here through `../account/sign-in.ts`, which does not wait for them.
 */
export { followLogOut, logOut, provideCallEnd, provideLoginScreen } from "./log-out.ts";
export { logInForHome, logInNewUserForHome, startHome } from "./home-start.ts";
export { watchKickOuts } from "./kick-out.ts";
export { connect } from "./login.ts";
export { installImReconnect } from "./reconnect-on-return.ts";
export { ensureImReady, requireImReady } from "./recovery.ts";
