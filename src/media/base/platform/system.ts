/*
 * Turns the flags of `environment` and the browser's user agent data into the names and numbers
 * that describe system, device and browser. The functions test the flags from top to bottom and
 * the first that is set decides, so the order of the tests matters. User agent data is looked up
 * at each call, so answers may become more exact once the details were read.
 */
import { isThisMachine } from "#common";

import { currentBrowser } from "./browser.ts";
import { environment } from "./environment.ts";
import { getKnownUserAgentData } from "./user-agent-data.ts";

/**
 * Copied once as the module loads, unlike the browser flags below, which are read from
 * `environment` at each call.
 */
const {
  IS_ANDROID,
  IS_IOS,
  IS_IPHONE,
  IS_IPAD,
  IS_MAC,
  IS_WINDOWS,
  IS_LINUX,
  IS_CHROME_OS,
  IS_HARMONY,
} = environment;

export function getPlatformName(): string {
  if (IS_ANDROID) return "Android";
  if (IS_IOS) return "iOS";
  if (IS_WINDOWS) return "Windows";
  if (IS_MAC) return "MacOS";
  if (IS_LINUX) return "Linux";
  if (IS_CHROME_OS) return "ChromeOS";
  // `||` rather than `??`, so that an empty platform also becomes "unknown".
  return getKnownUserAgentData()?.platform || "unknown";
}

/** As reports count systems. */
export function getOsNumber(): number {
  if (IS_WINDOWS) return 1;
  if (IS_ANDROID) return 2;
  if (IS_MAC) return 3;
  if (IS_IOS) return 4;
  if (IS_LINUX) return 5;
  if (IS_CHROME_OS) return 6;
  return IS_HARMONY ? 7 : 0;
}

/** As the join names this device. */
export function getTerminalType(): number {
  // A different numbering from `getOsNumber`: Windows is 5 here and 1 there, so the two can't
  // stand in for each other.
  if (IS_ANDROID) return 4;
  if (IS_IPHONE) return 2;
  if (IS_IPAD) return 3;
  if (IS_MAC) return 12;
  if (IS_WINDOWS) return 5;
  if (IS_LINUX) return 13;
  return IS_HARMONY ? 22 : 1;
}

export function getBrowserNumber(): number {
  if (environment.IS_PIMLO || environment.IS_DRUBB) return 4;
  if (environment.IS_CHROME) return 1;
  if (environment.IS_SAFARI) return 2;
  return environment.IS_FIREFOX ? 3 : 0;
}

export function getDeviceName(): string {
  if (IS_ANDROID) return "Android";
  if (IS_IPHONE) return "iPhone";
  if (IS_IPAD) return "iPad";
  if (IS_MAC) return "Mac";
  if (IS_WINDOWS) return "Windows";
  return IS_LINUX ? "Linux" : "unknown";
}

/** Android's user agent carries the model between a semicolon and the word "Build". */
export function getDeviceModel(): string {
  const userAgent = globalThis.navigator?.userAgent ?? "";
  // In "Linux; Android 13; AB12 Build/X" the group can't cross a semicolon, so it catches " AB12
  // ", trimmed to "AB12". Without a match the model is empty.
  return getKnownUserAgentData()?.model || (/;([^;]*?)Build\//.exec(userAgent)?.[1]?.trim() ?? "");
}

/** Such as "Windows/15.0.0/Chrome/120/x86". */
export function getOsString(): string {
  const { platformVersion, architecture } = getKnownUserAgentData() ?? {};
  const { name, version } = currentBrowser;
  const isWholeVersion = environment.IS_SAFARI && !environment.IS_CHROME_IOS;
  // Empty parts vanish together with their slash, so a part's position isn't fixed.
  return [
    getPlatformName(),
    platformVersion || environment.IOS_VERSION || environment.ANDROID_VERSION,
    name,
    isWholeVersion ? version : version.split(".")[0],
    architecture,
  ]
    .filter(Boolean)
    .join("/");
}

/** Whether the page comes from this machine. */
export function isLocalPage(): boolean {
  const page = globalThis.location as Location | undefined;
  return page?.protocol === "file:" || isThisMachine(page?.hostname ?? "");
}

export function isLangChinese(): boolean {
  return (globalThis.navigator?.language ?? "").startsWith("zh");
}
