import { hasValidSession } from "./session.ts";

const screensWithoutSession: readonly unknown[] = ["login", "register"];

/** Answers the screen to open in place of the wanted one, or true to let the user through. */
export function guardRoute(wantedScreen: unknown): "home" | "login" | true {
  const needsSession = !screensWithoutSession.includes(wantedScreen);
  if (needsSession === hasValidSession()) return true;

  return needsSession ? "login" : "home";
}
