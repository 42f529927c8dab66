/** Reports may be long, and the service reads them whether or not they are checked. */
const COMMANDS_WITHOUT_CHECKSUM: ReadonlySet<string> = new Set(["imopenstat.kov_web_report_v2"]);

/** What each byte adds to the checksum, by the polynomial of IEEE 802.3. */
const CHECKSUMS = Int32Array.from({ length: 256 }, (_, byte) => {
  for (let bit = 0; bit < 8; bit++) byte = byte & 1 ? (byte >>> 1) ^ 0xedb88320 : byte >>> 1;
  return byte;
});

/** The CRC-32 of a cleaned body, taken from the very text that it has inside the sent packet. 0 means not computed. */
export function calcBodyCRC(servcmd: string, body: unknown): number {
  if (COMMANDS_WITHOUT_CHECKSUM.has(servcmd)) return 0;

  let crc = -1;
  for (const byte of new TextEncoder().encode(JSON.stringify(body))) {
    crc = (crc >>> 8) ^ CHECKSUMS[(crc ^ byte) & 0xff];
  }
  return ~crc >>> 0;
}
