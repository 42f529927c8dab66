/**
 * Chooses the unit from the exact byte count before rounding, so 1,048,575 bytes read "1024.00
 * Kb", not "1.00 Mb".
 */
const KILOBYTE = 1024;
const MEGABYTE = 1024 * KILOBYTE;

/** "1.50 Kb", "2.00 Mb", "100.00B". */
export function fileSizeText(bytes: number): string {
  if (bytes >= MEGABYTE) return `${(bytes / MEGABYTE).toFixed(2)} Mb`;
  if (bytes >= KILOBYTE) return `${(bytes / KILOBYTE).toFixed(2)} Kb`;
  return `${bytes.toFixed(2)}B`;
}
