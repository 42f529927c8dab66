import crc32 from "crc-32";

/** Reports may be long, and the service reads them whether or not they are checked. */
const COMMANDS_WITHOUT_CHECKSUM: ReadonlySet<string> = new Set(["imopenstat.kov_web_report_v2"]);

/** The CRC-32 of a cleaned body, taken from the very text that it has inside the sent packet. 0 means not computed. */
export function calcBodyCRC(servcmd: string, body: unknown): number {
  if (COMMANDS_WITHOUT_CHECKSUM.has(servcmd)) return 0;

  return crc32.str(JSON.stringify(body)) >>> 0;
}
