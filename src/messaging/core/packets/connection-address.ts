import { SocketPath } from "../../protocol/index.ts";
import { ChatCore } from "../client-hub.ts";
import { VERSION } from "../constants/internal-constants.ts";
import { getHostSite, type Site } from "../shared/site.ts";
import {
  ANDROID_VERSION,
  getPlatformType,
  IN_BROWSER,
  IOS_VERSION,
  platform,
} from "../utils/platform.ts";
import { getSiteAddresses, type AddressKind, type SiteAddresses } from "./service-sites.ts";

const BACKUP_NUMBER_START = 10_000;
const BACKUP_NUMBER_COUNT = 10_001;

/** The ways to the service in the order in which they are tried. */
const ADDRESS_KINDS: readonly AddressKind[] = [
  "INITIAL",
  "DEFAULT",
  "IPV6",
  "BACKUP",
  "BACKUP_WEB_ONLY",
  "BACKUP_CN",
  "ANYCAST",
];

/**
 * Chooses where to connect: the application's own address first, and another kind of address at each
 * reconnection, so that a blocked or broken way to the service is left.
 */
export class ConnectionAddress {
  private kind: AddressKind = "INITIAL";
  private hasTriedAnycast = false;

  getFirst(isBinary: boolean): string {
    if (readInstance().disableIndependentDomain) this.kind = "DEFAULT";
    return buildUrl(findFixedAddress() || this.findAddress(this.kind), isBinary);
  }

  getNext(isBinary: boolean): string {
    return buildUrl(findFixedAddress() || this.rotate(), isBinary);
  }

  /** At the end of the row the default address serves, and stays unless the last ones are kinds of their own. */
  private rotate(): string {
    const furtherKinds = ADDRESS_KINDS.slice(ADDRESS_KINDS.indexOf(this.kind) + 1);
    const nextKind = furtherKinds.find((kind) => this.isOffered(kind));
    if (nextKind) this.kind = nextKind;
    else if (this.kind === "BACKUP_CN" || this.kind === "ANYCAST") this.kind = "DEFAULT";

    this.hasTriedAnycast ||= nextKind === "ANYCAST";
    return this.findAddress(nextKind ?? "DEFAULT");
  }

  private isOffered(kind: AddressKind): boolean {
    const { BACKUP_CN, ANYCAST } = readSiteAddresses();
    if (kind === "BACKUP_WEB_ONLY") return IN_BROWSER;
    if (kind === "BACKUP_CN") return Boolean(BACKUP_CN);
    return kind !== "ANYCAST" || (IN_BROWSER && Boolean(ANYCAST) && !this.hasTriedAnycast);
  }

  private findAddress(kind: AddressKind): string {
    const addresses = readSiteAddresses();
    const address = addresses[kind] || addresses.DEFAULT;
    if (kind === "INITIAL") return address.replace("*", String(readInstance().sdkAppId));
    if (kind === "BACKUP_WEB_ONLY") return address.replace("*", String(drawBackupNumber()));
    return address;
  }
}

/** Test clients and clients behind a proxy have one address only. */
function findFixedAddress(): string | undefined {
  const { testEnv, proxyServer } = readInstance();
  return testEnv ? getSiteAddresses(readSite(), true).DEFAULT : proxyServer;
}

function buildUrl(address: string, isBinary: boolean): string {
  const { sdkAppId, instanceId } = readInstance();
  const host = getPlatformType();
  const query = [
    `sdkappid=${sdkAppId}`,
    `instanceid=${instanceId}`,
    `random=${Math.random()}`,
    `platform=${platform}`,
    `host=${host}`,
    `version=${readSystemVersion(host)}`,
    `sdkversion=${VERSION}`,
  ].join("&");
  return isBinary
    ? `${address}${SocketPath.Binary}?${query}&compress=gzip`
    : `${address}${SocketPath.Text}?${query}`;
}

function readSystemVersion(platformType: string): number {
  if (platformType === "ios") return IOS_VERSION || -1;
  if (platformType === "android") return ANDROID_VERSION || -1;
  return -1;
}

function drawBackupNumber(): number {
  return BACKUP_NUMBER_START + Math.floor(Math.random() * BACKUP_NUMBER_COUNT);
}

function readSiteAddresses(): SiteAddresses {
  return getSiteAddresses(readSite(), false);
}

function readSite(): Site {
  return getHostSite(readInstance().sdkAppId ?? 0);
}

function readInstance() {
  return ChatCore.store.get("instance") ?? {};
}
