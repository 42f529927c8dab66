import { hostGlobal, type SharedSlots } from "../core-kit/host-global.ts";

export type Platform = "pc" | "h5" | "";

const MOBILE_USER_AGENT = /Android|Windows Phone|SymbianOS|iPad|iPhone|iPod/i;

/** On what kind of host the engine runs. */
export class PlatformInfo {
  private static instance: PlatformInfo | undefined;

  readonly global: SharedSlots = hostGlobal;
  isOfficial = false;

  static getInstance(): PlatformInfo {
    return (this.instance ??= new PlatformInfo());
  }

  /** Whether the application ID is one of the demonstration ones. */
  initOfficial(isOfficial: boolean): void {
    this.isOfficial = isOfficial;
  }

  getPlatform(): Platform {
    if (typeof window === "undefined") return "";

    return MOBILE_USER_AGENT.test(navigator.userAgent) ? "h5" : "pc";
  }
}
