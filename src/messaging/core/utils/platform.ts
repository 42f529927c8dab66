import { PLATFORM_WEB } from "../../protocol/index.ts";
import { getMiniApp } from "../mini-app/mini-app.ts";

/** The page's user agent; empty outside browsers. */
export const USER_AGENT = globalThis.navigator?.userAgent ?? "";

export const IN_BROWSER = typeof window !== "undefined" && typeof document !== "undefined";
/** A script host in which nothing can be sent. A script host with sockets works like a browser. */
export const IN_NODE = "process" in globalThis && !IN_BROWSER && typeof WebSocket === "undefined";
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
  const miniApp = getMiniApp();
  if (miniApp) return miniApp.getPlatformType();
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

function readVersion(pattern: RegExp): number | false {
  const version = pattern.exec(USER_AGENT)?.[1];
  return version !== undefined && Number(version);
}
