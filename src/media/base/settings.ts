import { isThisMachine } from "#common";

/** Everything is served from where the page came from, unless an app sets other hosts. */
const PAGE_HOST = globalThis.location?.host ?? "localhost";
const PAGE_ORIGIN = globalThis.location?.origin ?? "http://localhost";

export const BASE_HOST = PAGE_HOST;
export const BASE_DOC_URL = `${PAGE_ORIGIN}/qvmr/webrtc/doc`;
/** Explains to people why their browser plays no sound at first. */
export const AUTOPLAY_HELP_PAGE = {
  en: "https://developer.mozilla.org/en-US/docs/Web/Media/Autoplay_guide",
  zh: "https://developer.mozilla.org/zh-CN/docs/Web/Media/Autoplay_guide",
};

/** Where the client asks before a join. */
export const SCHEDULE_DOMAIN = {
  MAIN: PAGE_HOST,
  BACKUP: PAGE_HOST,
  MAIN_OVERSEA: PAGE_HOST,
  BACKUP_OVERSEA: PAGE_HOST,
  MAIN_OVERSEA_BACKUP: PAGE_HOST,
};

/** Whole addresses, with their scheme. */
export const LOGGER_DOMAIN = PAGE_ORIGIN;
export const LOGGER_DOMAIN_OVERSEA = PAGE_ORIGIN;

/** Takes the place of both report addresses once it is set. */
export let loggerProxy = "";

export function setLoggerProxy(address: string): void {
  loggerProxy = address;
}

/** The 16 bytes that the client shares with a report service that wants its reports enciphered. */
export let reportKey: Uint8Array | undefined;

export function setReportKey(key: Uint8Array): void {
  reportKey = key;
}

let environmentName = "";

/** Names another environment than the usual one; the client then asks for no schedule. */
export function getEnv(): string {
  return environmentName;
}

export function setEnv(name: string): void {
  environmentName = name;
}

/** What is added to the signal address, for tries with a service. */
export const extraSignalParams: Partial<
  Record<
    "autoTest" | "relayInnerIp" | "relayOuterIp" | "mcd" | "newRelay" | "clientIp",
    string | number
  >
> = {};

/** False on a page that this machine serves in the clear: only there do browsers give devices without TLS. */
export const isSecure = !(
  globalThis.location?.protocol === "http:" && isThisMachine(globalThis.location.hostname)
);

/** "http" or "https" for a host, with its port: a signature never crosses a network in the clear. */
export function getWebScheme(host: string): "http" | "https" {
  return canBePlain(host) ? "http" : "https";
}

export function getSocketScheme(host: string): "ws" | "wss" {
  return canBePlain(host) ? "ws" : "wss";
}

function canBePlain(host: string): boolean {
  return !isSecure && isThisMachine(host.replace(/:\d+$/, ""));
}
