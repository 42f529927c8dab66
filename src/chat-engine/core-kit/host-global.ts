import { getMiniApp } from "#messaging";

/** What bundles that are loaded separately into one host share through its global object. */
export interface SharedSlots {
  __$RTC_QEPCore__?: unknown;
  __$RTC_QEPLogin__?: unknown;
  /** The messaging plug-ins that the login bridge installs on the client it creates. */
  __$RTC_CHAT__?: readonly unknown[];
}

/** In tests and benchmarks without a page. */
const ownRecord: SharedSlots = {};

/** That of the mini-app, which says so before it starts; else the page's window. */
export function getHostGlobal(): SharedSlots {
  return getMiniApp()?.global ?? (typeof window === "undefined" ? ownRecord : window);
}
