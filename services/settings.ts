import { resolve } from "node:path";
import { StartProblem } from "./start-problem.ts";

/** Part of every signature; the app reads the same number from its own settings. */
export const MESSAGING_APP_ID = 1600000001;

const DAY_SECONDS = 24 * 60 * 60;

export interface Settings {
  /** 0 takes any free port. */
  readonly port: number;
  readonly host: string;
  /** Names under which people open the page, such as "chat.example", beside localhost and IP addresses. */
  readonly hostNames: readonly string[];
  /** Who reaches sound and picture, which travel by UDP; a loopback address lets this machine's browsers in. */
  readonly mediaHost: string;
  /** 0 takes any free one. */
  readonly mediaPort: number;
  /** Holds the database, the signing key and uploaded files. */
  readonly dataFolder: string;
  /** The built page. */
  readonly pageFolder: string;
  /** How often a logged-in client says that it is still there. */
  readonly presenceIntervalSeconds: number;
  readonly signatureLifetimeSeconds: number;
  readonly sessionLifetimeSeconds: number;
  readonly hasTestHooks: boolean;
}

/** Reads the settings from environment variables; what is missing gets the value of a fresh checkout. */
export function readSettings(environment: Record<string, string | undefined>): Settings {
  return {
    port: readNumber(environment, "PORT", 8787),
    host: environment.HOST || "127.0.0.1",
    hostNames: (environment.HOST_NAMES ?? "").split(/[\s,]+/).filter(Boolean),
    mediaHost: environment.MEDIA_HOST || environment.HOST || "127.0.0.1",
    mediaPort: readNumber(environment, "MEDIA_PORT", 0),
    dataFolder: resolve(environment.DATA_DIR || "data"),
    pageFolder: resolve(environment.PAGE_DIR || "dist/page"),
    presenceIntervalSeconds: readNumber(environment, "HELLO_SECONDS", 120),
    signatureLifetimeSeconds: readNumber(environment, "SIGNATURE_SECONDS", 7 * DAY_SECONDS),
    sessionLifetimeSeconds: readNumber(environment, "SESSION_SECONDS", 30 * DAY_SECONDS),
    hasTestHooks: environment.TEST_HOOKS === "1",
  };
}

function readNumber(
  environment: Record<string, string | undefined>,
  name: string,
  whenMissing: number,
): number {
  const text = environment[name];
  if (!text) return whenMissing;

  const value = Number(text);
  if (!Number.isInteger(value) || value < 0) {
    throw new StartProblem(`${name} must be a whole number, but is "${text}"`);
  }
  return value;
}
