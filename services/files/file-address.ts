import { parseAddress } from "#common";

/** With the extension of the file's name, for players and speech-to-text. */
const FILE_PATH = /^\/files\/([0-9a-f]{32})(?:\.[A-Za-z0-9]{1,10})?$/;

/** The ID of the file that an address or its path leads to. */
export function readFileId(address: string): string | undefined {
  if (address.startsWith("/")) return FILE_PATH.exec(address)?.[1];
  return FILE_PATH.exec(parseAddress(address)?.pathname ?? "")?.[1];
}
