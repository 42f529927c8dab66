import { availableParallelism } from "node:os";
import { join, resolve } from "node:path";
import { isThisMachine, parseAddress } from "#common";
import type { RelaySettings } from "./media/signal/relay-access.ts";
import { StartProblem } from "./start-problem.ts";

/** Part of every signature; the app reads the same number from its own settings. */
export const MESSAGING_APP_ID = 1600000001;

const DAY_SECONDS = 24 * 60 * 60;

/** More threads than these would mostly talk with each other. */
const MAX_MEDIA_PORTS = 4;
/** Half of the processors are left to all else. */
const USUAL_MEDIA_PORTS = Math.ceil(Math.min(MAX_MEDIA_PORTS, availableParallelism() / 2));
const HIGHEST_PORT = 65535;

/** As the platform's `URL` writes it. */
const HOST_NAME = /^[a-z0-9_.-]+$/;

/** What browsers take, which otherwise would open no connection at all. */
const RELAY_ADDRESS = /^turns?:([\w.-]+|\[[\da-f:.]+\])(:\d{1,5})?(\?transport=(udp|tcp))?$/i;

export interface Settings {
  /** 0 takes any free port. */
  readonly port: number;
  readonly host: string;
  /** Names under which people open the page, such as "chat.example", beside localhost and IP addresses. */
  readonly hostNames: readonly string[];
  /** Who reaches sound and picture, which travel by UDP; a loopback address lets this machine's browsers in. */
  readonly mediaHost: string;
  /** Each has a thread of its own, which lets more people see each other. 0 takes any free one. */
  readonly mediaPorts: readonly number[];
  /** Carries sound and picture for those whose own network lets none through; missing without one. */
  readonly mediaRelay?: RelaySettings;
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

/**
 * Reads the settings from environment variables; what is missing gets the value of a fresh checkout, whose folders are
 * the same wherever the service is started from.
 */
export function readSettings(
  environment: Record<string, string | undefined>,
  projectFolder = ".",
): Settings {
  return {
    port: readNumber(environment, "PORT", 8787, HIGHEST_PORT),
    host: environment.HOST || "127.0.0.1",
    hostNames: readHostNames(environment.HOST_NAMES),
    mediaHost: environment.MEDIA_HOST || environment.HOST || "127.0.0.1",
    mediaPorts: readMediaPorts(environment.MEDIA_PORT),
    mediaRelay: readMediaRelay(environment),
    dataFolder: resolve(environment.DATA_DIR || join(projectFolder, "data")),
    pageFolder: resolve(environment.PAGE_DIR || join(projectFolder, "dist/page")),
    presenceIntervalSeconds: readNumber(environment, "HELLO_SECONDS", 120),
    signatureLifetimeSeconds: readNumber(environment, "SIGNATURE_SECONDS", 7 * DAY_SECONDS),
    sessionLifetimeSeconds: readNumber(environment, "SESSION_SECONDS", 30 * DAY_SECONDS),
    hasTestHooks: environment.TEST_HOOKS === "1",
  };
}

/** People who come under a name of the service sit elsewhere, where sound and picture of calls don't get. */
export function areCallsCutOff({ hostNames, mediaHost }: Settings): boolean {
  return hostNames.length > 0 && isThisMachine(mediaHost);
}

function readHostNames(text = ""): string[] {
  const names = text.split(/[\s,]+/).filter(Boolean);
  return names.map((name) => {
    const { hostname = "", href } = parseAddress(`http://${name}`) ?? {};
    if (!HOST_NAME.test(hostname) || href !== `http://${hostname}/`) {
      throw new StartProblem(
        `HOST_NAMES must be names such as chat.example, with commas between them, but has "${name}"`,
      );
    }
    return hostname;
  });
}

/** One port, such as "40000", several, such as "40000-40003", or none, when any free ones will do. */
function readMediaPorts(text = ""): number[] {
  const [, first, last = first] = /^(\d+)(?:-(\d+))?$/.exec(text || "0") ?? [];
  const count = Number(last) - Number(first) + 1;
  if (!(count >= 1) || Number(last) > HIGHEST_PORT) {
    throw new StartProblem(
      `MEDIA_PORT must be a port, or a first and a last one such as 40000-40003, but is "${text}"`,
    );
  }
  if (Number(first) === 0) return Array.from({ length: USUAL_MEDIA_PORTS }, () => 0);
  return Array.from(
    { length: Math.min(count, MAX_MEDIA_PORTS) },
    (_, index) => Number(first) + index,
  );
}

function readMediaRelay({
  MEDIA_RELAY = "",
  MEDIA_RELAY_SECRET: secret = "",
}: Record<string, string | undefined>): RelaySettings | undefined {
  const addresses = MEDIA_RELAY.split(/[\s,]+/).filter(Boolean);
  if (addresses.length === 0) return undefined;

  const wrong = addresses.find((address) => !RELAY_ADDRESS.test(address));
  if (wrong) {
    throw new StartProblem(
      `MEDIA_RELAY must be addresses such as turn:chat.example:3478?transport=tcp, with commas between them, but has "${wrong}"`,
    );
  }
  if (!secret) {
    throw new StartProblem(
      "MEDIA_RELAY_SECRET must be the secret that the relay has, but is missing",
    );
  }
  return { addresses, secret };
}

function readNumber(
  environment: Record<string, string | undefined>,
  name: string,
  whenMissing: number,
  highest = Number.MAX_SAFE_INTEGER,
): number {
  const text = environment[name];
  if (!text) return whenMissing;

  const value = Number(text);
  if (!Number.isInteger(value) || value < 0 || value > highest) {
    throw new StartProblem(`${name} must be a whole number up to ${highest}, but is "${text}"`);
  }
  return value;
}
