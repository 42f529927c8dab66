import { fetchFile, isServed, untilLineIsBack } from "#common";

import { openAddress } from "./open-address.ts";

/** Long enough for the browser to begin with the file. */
const FILE_LIFETIME_MS = 60_000;

const downloads = new Map<string, Promise<boolean>>();

/**
 * Saves a file that came with a message, also when the line is away for a while: whoever presses again meanwhile gets it
 * once. What an expired address answers must not end up under the file's name: the address is opened in a new window
 * then, and the answer is false.
 */
export function downloadFile(address: string, name: string): Promise<boolean> {
  const download =
    downloads.get(address) ?? save(address, name).finally(() => downloads.delete(address));
  downloads.set(address, download);
  return download;
}

/** The files would be lost with the page. */
export function isSavingFiles(): boolean {
  return downloads.size > 0;
}

async function save(address: string, name: string): Promise<boolean> {
  const content = await fetchContent(address);
  if (!content) {
    openAddress(address);
    return false;
  }
  const link = document.createElement("a");
  link.href = URL.createObjectURL(content);
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), FILE_LIFETIME_MS);
  return true;
}

async function fetchContent(address: string, isLastTry = false): Promise<Blob | undefined> {
  try {
    return await fetchFile(address, {
      mode: "cors",
      headers: { "Content-Type": "application/x-www-form-urlencoded" },
    });
  } catch (error) {
    console.warn("downloadFile: the file cannot be fetched.", error);
    // With a line it may be a file that pages can't read, or a break that is over already.
    const hasLine = await isServed(location.pathname);
    if (hasLine && isLastTry) return undefined;

    await untilLineIsBack();
    return fetchContent(address, hasLine);
  }
}
