import { openAddress } from "./open-address.ts";

/** Long enough for the browser to begin with the file. */
const FILE_LIFETIME_MS = 60_000;

/**
 * Saves a file that came with a message. What an expired address answers must not end up under the file's name: the
 * address is opened in a new window then, and the answer is false.
 */
export async function downloadFile(address: string, name: string): Promise<boolean> {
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

async function fetchContent(address: string): Promise<Blob | undefined> {
  try {
    const answer = await fetch(address, {
      mode: "cors",
      headers: { "Content-Type": "application/x-www-form-urlencoded" },
    });
    return answer.ok ? await answer.blob() : undefined;
  } catch (error) {
    console.warn("downloadFile: the file cannot be fetched.", error);
    return undefined;
  }
}
