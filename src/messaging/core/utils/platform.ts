import { PLATFORM_WEB } from "../../protocol/index.ts";
import type { MiniAppHost } from "./mini-app-host.ts";

const globals = globalThis as Readonly<Record<string, unknown>>;

/** The page's user agent; empty outside browsers. */
export const USER_AGENT = globalThis.navigator?.userAgent ?? "";

const pimlo = findHost("pimlo");
const drubb = findHost("drubb");
const alipay = findHost("my");
const baidu = findHost("swan");
const jd = findHost("jd");
const tt = findHost("tt");
const uni = findHost("uni");
const pimloSystem = pimlo?.getSystemInfoSync();

export const IN_PIMLO_MINI_APP = pimlo !== undefined;
export const IN_PIMLO_MINI_APP_DESK = /^(windows|mac)$/i.test(pimloSystem?.platform ?? "");
export const IN_PIMLO_MINI_GAME = IN_PIMLO_MINI_APP && isGame();
/** A plug-in inside somebody else's mini-app is told neither of its own app nor of showing and hiding. */
export const IN_PIMLO_MINI_PLUGIN = IN_PIMLO_MINI_APP && !IN_PIMLO_MINI_GAME && !isKnown("App");
export const IN_DRUBB_MINI_APP = drubb !== undefined;
export const IN_ALIPAY_MINI_APP = alipay !== undefined;
export const IN_BAIDU_MINI_APP = baidu !== undefined;
export const IN_JD_MINI_APP = jd !== undefined;
/** The TT and the Feishu host share one API object and tell themselves apart by the user agent. */
export const IN_FEISHU_MINI_APP = tt !== undefined && /lark|feishu/i.test(USER_AGENT);
export const IN_TT_MINI_APP = tt !== undefined && !IN_FEISHU_MINI_APP;
export const IN_TT_MINI_GAME = IN_TT_MINI_APP && isGame();
export const IN_UNI_APP = uni !== undefined;
export const IN_UNI_NATIVE_APP = IN_UNI_APP && isKnown("plus");
export const IN_REACT_NATIVE_APP = globalThis.navigator?.product === "ReactNative";

/** The API object of the mini-app host that the client runs in. */
export const MINI_APP_NAMESPACE = (pimlo ??
  drubb ??
  alipay ??
  baidu ??
  jd ??
  tt ??
  (IN_UNI_NATIVE_APP ? uni : undefined)) as MiniAppHost;

export const IN_MINI_APP = MINI_APP_NAMESPACE !== undefined;
export const IN_BROWSER =
  !IN_MINI_APP && typeof window !== "undefined" && typeof document !== "undefined";
/** A script host in which nothing can be sent. A script host with sockets works like a browser. */
export const IN_NODE = !IN_MINI_APP && !IN_BROWSER && typeof WebSocket === "undefined";
export const IS_WORKER_AVAILABLE = IN_BROWSER && typeof Worker !== "undefined";

export const IS_IPHONE = /iPhone/i.test(USER_AGENT);
export const IS_IPOD = /iPod/i.test(USER_AGENT);
/** Newer tablets present themselves as desktop computers, but with a touch screen. */
export const IS_IPAD =
  /iPad/i.test(USER_AGENT) ||
  (/Macintosh/i.test(USER_AGENT) && (globalThis.navigator?.maxTouchPoints ?? 0) > 1);
export const IS_IOS = IS_IPHONE || IS_IPAD || IS_IPOD;
export const IS_ANDROID = /Android/i.test(USER_AGENT);
export const IS_MAC = !IS_IOS && /Macintosh|Mac OS X/i.test(USER_AGENT);
export const IS_WIN = /Windows/i.test(USER_AGENT);

export const IS_PIMLO = /Pimlo/i.test(USER_AGENT);
export const IS_EDGE = /Edge?\//i.test(USER_AGENT);
export const IS_FIREFOX = /Firefox|FxiOS/i.test(USER_AGENT);
export const IS_IE = /MSIE|Trident/i.test(USER_AGENT);
export const IS_CHROME = !IS_EDGE && /Chrome|CriOS/i.test(USER_AGENT);
export const IS_SAFARI = !IS_CHROME && !IS_ANDROID && !IS_EDGE && /Safari/i.test(USER_AGENT);

export const IOS_VERSION = IS_IOS && readVersion(/OS (\d+)_/i);
export const ANDROID_VERSION = IS_ANDROID && readVersion(/Android (\d+(?:\.\d+)?)/i);
export const IE_VERSION = IS_IE && readVersion(/(?:MSIE |rv:)(\d+\.\d)/i);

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

export function isH5(): boolean {
  return IN_BROWSER && (IS_IOS || IS_ANDROID);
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

function isGame(): boolean {
  return isKnown("GameGlobal");
}

function readVersion(pattern: RegExp): number | false {
  const version = pattern.exec(USER_AGENT)?.[1];
  return version !== undefined && Number(version);
}
