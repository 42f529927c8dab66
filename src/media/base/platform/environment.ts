/**
 * Turns the user agent string into flags and version numbers for the system and browser. Inside
 * `readEnvironment`, `names` tests a pattern, `version` takes out the first group of a match, and
 * `major` makes a whole number of it. The function depends on its arguments alone; `environment`
 * is its result for this page, made when the module loads, and other modules branch on it. The
 * browser's own hints serve only `isMobileDevice`, where they outrank the user agent.
 */
interface LowEntropyUserAgentData {
  mobile?: boolean;
  platform?: string;
}

export type Environment = ReturnType<typeof readEnvironment>;

/** Which system and browser this is. A flag is true exactly when the user agent names it. */
export function readEnvironment(userAgent: string, userAgentData?: LowEntropyUserAgentData) {
  const names = (pattern: RegExp) => pattern.test(userAgent);
  // "15_1_1" becomes "15.1.1"; without a match the text is empty, and `major` below then makes 0
  // of it.
  const version = (pattern: RegExp) => pattern.exec(userAgent)?.[1]?.replaceAll("_", ".") ?? "";
  const major = (pattern: RegExp) => Number.parseInt(version(pattern), 10) || 0;

  const IS_IPHONE = names(/iPhone|iPod/);
  const IS_IPAD = names(/iPad/);
  const IS_IOS = IS_IPHONE || IS_IPAD;
  const IS_HARMONY = names(/HarmonyOS|OpenHarmony/);
  const IS_ANDROID = names(/Android/) && !IS_HARMONY;
  const IS_EDGE_LEGACY = names(/Edge\//);
  const IS_EDGE = names(/Edg(A|iOS)?\//);
  const IS_CHROME_IOS = names(/CriOS\//);
  // Chromium-based Edge names Chrome as well, so `IS_CHROME` and `IS_EDGE` can both be true.
  const IS_CHROME = names(/Chrome\//) && !IS_EDGE_LEGACY;
  const IS_FIREFOX = names(/Firefox\//);
  // Chrome's user agent also contains "Safari/", so that word alone proves nothing; the names of
  // the others must be absent.
  const IS_SAFARI = names(/Safari\//) && !names(/Chrome\/|Chromium\/|Android|Edg|FxiOS/);
  const IS_PIMLO = names(/Pimlo\//);
  const IS_DRUBB = names(/Drubb\//);

  const IOS_VERSION = IS_IOS ? version(/OS (\d+(?:_\d+)*)/) : "";
  const IOS_MAJOR_VERSION = Number.parseInt(IOS_VERSION, 10) || 0;
  const SAFARI_VERSION = IS_SAFARI ? version(/Version\/([\d.]+)/) : "";
  const CHROME_MAJOR_VERSION = major(/Chrome\/(\d+)/);
  const FIREFOX_MAJOR_VERSION = major(/Firefox\/(\d+)/);
  const EDGE_MAJOR_VERSION = major(/Edg(?:A|iOS)?\/(\d+)/);

  return {
    IS_IPHONE,
    IS_IPAD,
    IS_IOS,
    IS_HARMONY,
    IS_ANDROID,
    IS_MAC: names(/Macintosh|Mac OS X/) && !IS_IOS,
    IS_WINDOWS: names(/Windows/),
    IS_CHROME_OS: names(/CrOS/),
    IS_LINUX: names(/Linux/) && !IS_ANDROID && !IS_HARMONY,

    IS_EDGE_LEGACY,
    IS_EDGE,
    IS_CHROME,
    IS_CHROME_IOS,
    IS_FIREFOX,
    IS_SAFARI,
    IS_PIMLO,
    IS_DRUBB,

    IOS_VERSION,
    IOS_MAJOR_VERSION,
    IS_IOS_15_1: IOS_VERSION === "15.1",
    IS_IOS_13_OR_14: IOS_MAJOR_VERSION === 13 || IOS_MAJOR_VERSION === 14,
    ANDROID_VERSION: IS_ANDROID ? version(/Android (\d+(?:\.\d+)*)/) : "",
    SAFARI_VERSION,
    IS_SAFARI_15_1: SAFARI_VERSION === "15.1",
    IS_CHROME_IOS_ON_SAFARI_11_1_1: IS_CHROME_IOS && SAFARI_VERSION === "11.1.1",
    CHROME_MAJOR_VERSION,
    FIREFOX_MAJOR_VERSION,
    EDGE_MAJOR_VERSION,
    BROWSER_MAJOR_VERSION:
      EDGE_MAJOR_VERSION ||
      CHROME_MAJOR_VERSION ||
      FIREFOX_MAJOR_VERSION ||
      Number.parseInt(SAFARI_VERSION, 10) ||
      0,

    isMobileDevice: userAgentData?.mobile ?? (IS_ANDROID || IS_IOS || IS_HARMONY),
  };
}

export const environment: Environment = readEnvironment(
  globalThis.navigator?.userAgent ?? "",
  (globalThis.navigator as { userAgentData?: LowEntropyUserAgentData } | undefined)?.userAgentData,
);
