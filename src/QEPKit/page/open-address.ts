import { parseAddress } from "#common";

/**
 * Opens an address that came with a message or a profile. It is the only way in which the screens do so: web
 * addresses and this page's own files only, and the new page gets no hold on this one. Answers whether it was opened.
 */
export function openAddress(address: string, windowName = "_blank"): boolean {
  if (!isWebAddress(address) && !isOwnFile(address)) {
    console.warn("openAddress: only http and https addresses and own files can be opened.");
    return false;
  }
  window.open(address, windowName, "noopener,noreferrer");
  return true;
}

function isWebAddress(address: string): boolean {
  return /^https?:$/.test(parseAddress(address)?.protocol ?? "");
}

/** What the user has just picked is shown from this device while it is sent. */
function isOwnFile(address: string): boolean {
  return address.startsWith(`blob:${location.origin}/`);
}
