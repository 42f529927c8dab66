import { PLATFORM_WEB } from "../../protocol/index.ts";
import type { MiniAppHost } from "./mini-app-host.ts";

const globals = globalThis as Readonly<Record<string, unknown>>;

/** The page's user agent; empty outside browsers. */
export const USER_AGENT = globalThis.navigator?.userAgent ?? "";

const pimlo = findHost("pimlo");
const alipay = findHost("my");
/** Also the host of Feishu. */
const tt = findHost("tt");
const uni = findHost("uni");

export const IN_PIMLO_MINI_APP = pimlo !== undefined;
export const IN_PIMLO_MINI_GAME = IN_PIMLO_MINI_APP && isKnown("GameGlobal");
/** A plug-in inside somebody else's mini-app is told neither of its own app nor of showing and hiding. */
export const IN_PIMLO_MINI_PLUGIN = IN_PIMLO_MINI_APP && !IN_PIMLO_MINI_GAME && !isKnown("App");
export const IN_ALIPAY_MINI_APP = alipay !== undefined;
export const IN_TT_MINI_GAME = tt !== undefined && isKnown("GameGlobal");
export const IN_UNI_NATIVE_APP = uni !== undefined && isKnown("plus");
export const IN_REACT_NATIVE_APP = globalThis.navigator?.product === "ReactNative";

/** The API object of the mini-app host that the client runs in. */
export const MINI_APP_NAMESPACE = (pimlo ??
  findHost("drubb") ??
  alipay ??
  findHost("swan") ??
  findHost("jd") ??
  tt ??
  (IN_UNI_NATIVE_APP ? uni : undefined)) as MiniAppHost;

export const IN_MINI_APP = MINI_APP_NAMESPACE !== undefined;
export const IN_BROWSER =
  !IN_MINI_APP && typeof window !== "undefined" && typeof document !== "undefined";
/** A script host in which nothing can be sent. A script host with sockets works like a browser. */
export const IN_NODE = !IN_MINI_APP && !IN_BROWSER && typeof WebSocket === "undefined";
export const IS_WORKER_AVAILABLE = IN_BROWSER && typeof Worker !== "undefined";

/** Newer tablets present themselves as desktop computers, but with a touch screen. */
export const IS_IOS =
  /iPhone|iPad|iPod/i.test(USER_AGENT) ||
  (/Macintosh/i.test(USER_AGENT) && (globalThis.navigator?.maxTouchPoints ?? 0) > 1);
export const IS_ANDROID = /Android/i.test(USER_AGENT);
export const IS_MAC = !IS_IOS && /Macintosh|Mac OS X/i.test(USER_AGENT);
export const IS_WIN = /Windows/i.test(USER_AGENT);

export const IOS_VERSION = IS_IOS && readVersion(/OS (\d+)_/i);
export const ANDROID_VERSION = IS_ANDROID && readVersion(/Android (\d+(?:\.\d+)?)/i);

/** The number by which the service knows the kind of client. */
export const platform = PLATFORM_WEB;

/** "ios", "android", "windows", "mac" or "linux"; "unknown" in hosts that tell nothing. */
export function getPlatformType(): string {
  if (IN_MINI_APP) {
    return MINI_APP_NAMESPACE.getSystemInfoSync().platform?.toLowerCase() ?? "unknown";
  }
  if (IS_IOS) return "ios";
  if (IS_ANDROID) return "android";
  if (IS_WIN) return "windows";
  if (IS_MAC) return "mac";
  return /Linux/i.test(USER_AGENT) ? "linux" : "unknown";
}

/** A page inside another app's web view names no browser. */
export function isIOSWebView(): boolean {
  return IN_BROWSER && IS_IOS && !/Safari|CriOS|FxiOS/i.test(USER_AGENT);
}

export function isUniIOSApp(): boolean {
  return IN_UNI_NATIVE_APP && uni?.getSystemInfoSync().platform?.toLowerCase() === "ios";
}

/** Pages may have a variable of the same short name: a host also answers for its system. */
function findHost(name: string): MiniAppHost | undefined {
  const host = globals[name] as Partial<MiniAppHost> | undefined;
  return typeof host?.getSystemInfoSync === "function" ? (host as MiniAppHost) : undefined;
}

function isKnown(name: string): boolean {
  return globals[name] !== undefined;
}

function readVersion(pattern: RegExp): number | false {
  const version = pattern.exec(USER_AGENT)?.[1];
  return version !== undefined && Number(version);
}
