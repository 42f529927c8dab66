const HIGHEST_PART = 15;

/** The media client's version, as reports and the schedule request name it. */
export let version = "5.0.0";

/** The same in four parts, as the heartbeat names it. */
export let innerVersion = "4.15.00.1600";

export function setVersion(text: string): void {
  version = text;
  innerVersion = getInternalVersion(text);
}

/** "5.14.1" gives "5.14.1.1401". */
export function getInternalVersion(text: string): string {
  const [major = 0, minor = 0, patch = 0] = text
    .split(".")
    .map((part) => Number.parseInt(part, 10));
  const build = [minor, patch].map((part) => String(part).padStart(2, "0")).join("");
  return [major, Math.min(HIGHEST_PART, minor), Math.min(HIGHEST_PART, patch), build].join(".");
}

/** The parts of a version in the bytes of one number. */
export function getUint32Version(text: string): number {
  const [a = 0, b = 0, c = 0, d = 0] = text.split(".").map(Number);
  return ((a << 24) | (b << 16) | (c << 8) | d) >>> 0;
}

/** Whether the first version is the later one; `ifEqual` answers for the same one. */
export function compareVersion(first: string, second: string, ifEqual = false): boolean {
  const firstParts = first.split(".");
  const secondParts = second.split(".");
  const length = Math.max(firstParts.length, secondParts.length);
  for (let index = 0; index < length; index++) {
    const difference = (Number(firstParts[index]) || 0) - (Number(secondParts[index]) || 0);
    if (difference !== 0) return difference > 0;
  }
  return ifEqual;
}

setVersion("5.14.1");
