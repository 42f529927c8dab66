import { getMiniApp } from "#messaging";

import { getHostGlobal, type SharedSlots } from "../core-kit/host-global.ts";

/** Inside a messenger's mini-apps, or a native app, it is the host's own. */
export type Platform = "pc" | "h5" | "pimlo" | "app" | "";

const MOBILE_USER_AGENT = /Android|Windows Phone|SymbianOS|iPad|iPhone|iPod/i;

/** On what kind of host the engine runs. */
export class PlatformInfo {
  private static instance: PlatformInfo | undefined;

  isOfficial = false;

  static getInstance(): PlatformInfo {
    return (this.instance ??= new PlatformInfo());
  }

  get global(): SharedSlots {
    return getHostGlobal();
  }

  /** Whether the application ID is one of the demonstration ones. */
  initOfficial(isOfficial: boolean): void {
    this.isOfficial = isOfficial;
  }

  getPlatform(): Platform {
    const miniApp = getMiniApp();
    if (miniApp) return miniApp.platform;
    if (typeof window === "undefined") return "";

    return MOBILE_USER_AGENT.test(navigator.userAgent) ? "h5" : "pc";
  }
}
