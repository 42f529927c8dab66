/** What the page can tell about the device that shows it. */
export interface PageFacts {
  readonly userAgent: string;
  readonly hasTouch: boolean;
  readonly orientationAngle: number | undefined;
  readonly width: number;
  readonly height: number;
}

export type PlatformWord = "pc" | "h5" | "pimlo" | "app" | "";

const TABLET_SHORT_SIDE_PX = 768;
const TABLET_LONG_SIDE_PX = 1024;

/** The layouts are chosen once, when the kit is loaded; later resizes and rotations keep them. */
const platform = /* @__PURE__ */ detectPlatform();
const isForcedToH5 = /* @__PURE__ */ isH5Asked();

export const isPC = platform === "pc" && !isForcedToH5;
export const isH5 = platform === "h5" || isForcedToH5;
export const isPimloHost = platform === "pimlo";
export const isApp = platform === "app";
export const isMobile = isH5 || isPimloHost || isApp;

export function detectPlatform(): PlatformWord {
  if (typeof window === "undefined" || typeof document === "undefined") return "";
  return isMobileDevice(readPageFacts()) ? "h5" : "pc";
}

export function isMobileDevice(page: PageFacts): boolean {
  const { userAgent } = page;
  if (/Android|iPhone|iPod/i.test(userAgent)) return true;
  if (/Windows Phone|SymbianOS/.test(userAgent)) return true;
  if (/OpenHarmony/i.test(userAgent) && !/\(PC[;,]/i.test(userAgent)) return true;
  return isTablet(page);
}

/** The address of the page can ask for the phone layout. */
function isH5Asked(): boolean {
  return typeof location !== "undefined" && new URLSearchParams(location.search).get("h5") === "1";
}

function isTablet({ userAgent, hasTouch, orientationAngle, width, height }: PageFacts): boolean {
  if (!hasTouch) return false;
  if (/Tablet|Pad/i.test(userAgent)) return true;

  switch (orientationAngle) {
    case 0:
    case 180:
      return width >= TABLET_SHORT_SIDE_PX && height >= TABLET_LONG_SIDE_PX;
    case 90:
    case -90:
      return width >= TABLET_LONG_SIDE_PX && height >= TABLET_SHORT_SIDE_PX;
    default:
      return false;
  }
}

function readPageFacts(): PageFacts {
  return {
    userAgent: navigator.userAgent,
    hasTouch: "ontouchstart" in window || navigator.maxTouchPoints > 0,
    // The angle of the screen itself is known on desktops too; this one exists on devices that turn.
    orientationAngle: (window as { orientation?: number }).orientation,
    width: window.innerWidth,
    height: window.innerHeight,
  };
}
