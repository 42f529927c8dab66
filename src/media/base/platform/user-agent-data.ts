const HINTS = ["architecture", "bitness", "model", "platformVersion", "fullVersionList"];
const PLACEHOLDER_BRAND = "Not/A)Brand";

export interface UserAgentData {
  platform?: string;
  mobile?: boolean;
  architecture?: string;
  bitness?: string;
  model?: string;
  platformVersion?: string;
  fullVersionList?: { brand: string; version: string }[];
}

interface UserAgentDataSource extends UserAgentData {
  getHighEntropyValues?(hints: string[]): Promise<UserAgentData>;
}

/** Empty until the browser has answered. */
export let userAgentDataText = "";

let detailedData: UserAgentData | undefined;

/** What the browser says of itself without being asked for details. */
export function getUserAgentDataSource(): UserAgentDataSource | undefined {
  return (globalThis.navigator as { userAgentData?: UserAgentDataSource } | undefined)
    ?.userAgentData;
}

/** The details too, once they were read. */
export function getKnownUserAgentData(): UserAgentData | undefined {
  return detailedData ?? getUserAgentDataSource();
}

/** Asks the browser for details once; nothing when it has none to give. */
export async function getUserAgentData(): Promise<UserAgentData | undefined> {
  if (detailedData) return detailedData;

  try {
    detailedData = await getUserAgentDataSource()?.getHighEntropyValues?.(HINTS);
  } catch {
    // A browser may refuse the details; the user agent says enough.
  }
  if (detailedData) userAgentDataText = describe(detailedData);
  return detailedData;
}

function describe(data: UserAgentData): string {
  const { platform, platformVersion, architecture, bitness, mobile, model, fullVersionList } = data;
  const versions = fullVersionList
    ?.filter(({ brand }) => brand !== PLACEHOLDER_BRAND)
    .map(({ brand, version }) => `${brand}/${version}`);
  return [
    `UAData: ${platform}/${platformVersion}`,
    architecture && bitness && `${architecture}/${bitness}`,
    mobile && "mobile",
    model && `model: ${model.replace(/\s+/g, "/")}`,
    versions?.join(","),
  ]
    .filter(Boolean)
    .join(" ");
}
