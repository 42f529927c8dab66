export interface Browser {
  name: string;
  version: string;
}

/** The last one that the user agent names is the browser: newer and smaller ones also name those that they are made of. */
const BROWSERS: readonly (readonly [name: string, version: RegExp])[] = [
  ["Firefox", /Firefox\/([\d.]+)/],
  ["Edg", /Edg(?:A|iOS)?\/([\d.]+)/],
  ["Chrome", /Chrome\/([\d.]+)(?!.*Edg)/],
  ["ChiOS", /CriOS\/([\d.]+)/],
  ["Safari", /Version\/([\d.]+)(?!.*Chrome).*Safari/],
  ["Pimlo", /iPhone.*Pimlo\/([\d.]+)/],
  ["Drubb(Win)", /Windows.*Drubb\/([\d.]+)/],
  ["Drubb(Mobile)", /(?:Android|iPhone).*Drubb\/([\d.]+)/],
  ["Drubb(Mac)", /Macintosh.*Drubb\/([\d.]+)/],
  ["Drubb(iPad)", /iPad.*Drubb\/([\d.]+)/],
  ["MI", /MiuiBrowser\/([\d.]+)/],
  ["HW", /HuaweiBrowser\/([\d.]+)/],
  ["Samsung", /SamsungBrowser\/([\d.]+)/],
  ["OPPO", /HeyTapBrowser\/([\d.]+)/],
  ["VIVO", /VivoBrowser\/([\d.]+)/],
  ["EDGE", /Edge\/([\d.]+)/],
  ["SogouMobile", /SogouMobileBrowser\/([\d.]+)/],
  ["Sogou", /MetaSr ([\d.]+)/],
];

const UNKNOWN: Browser = { name: "unknown", version: "unknown" };

export const currentBrowser = detectBrowser();

export function detectBrowser(userAgent = globalThis.navigator?.userAgent ?? ""): Browser {
  const found = BROWSERS.findLast(([, version]) => version.test(userAgent));
  if (!found) return UNKNOWN;

  const [name, version] = found;
  return { name, version: version.exec(userAgent)?.[1] ?? "" };
}

/** The same for reports, which count Chrome on an iPhone as the Safari that it is. */
export function getBrowserInfo(userAgent = globalThis.navigator?.userAgent ?? "") {
  const { name, version } = detectBrowser(userAgent);
  if (name !== "ChiOS") return { browserName: name, browserVersion: version };
  return { browserName: "Safari", browserVersion: /Safari\/([\d.]+)/.exec(userAgent)?.[1] ?? "" };
}
