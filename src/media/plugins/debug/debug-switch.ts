const ADDRESS_FIELD = "qvmrDebug";
const STORAGE_KEY = "QVMR_ENABLE_DEBUG_PLUGIN";

/** Whether the page's address or this tab's storage asks for the debug dialog. */
export function isDebuggingWanted(): boolean {
  if (new URLSearchParams(globalThis.location?.search).has(ADDRESS_FIELD)) return true;
  try {
    return globalThis.sessionStorage?.getItem(STORAGE_KEY) === "true";
  } catch {
    // Some browsers forbid any storage.
    return false;
  }
}
