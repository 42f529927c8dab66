/** What bundles that are loaded separately into one page share through the page's window. */
export interface SharedSlots {
  __$RTC_QEPCore__?: unknown;
  __$RTC_QEPLogin__?: unknown;
  /** The messaging plug-ins that the login bridge installs on the client it creates. */
  __$RTC_CHAT__?: readonly unknown[];
}

/** The page's window; in tests and benchmarks without a page a record of its own. */
export const hostGlobal: SharedSlots =
  typeof window === "undefined" ? {} : (window as unknown as SharedSlots);
