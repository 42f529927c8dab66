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

/**
 * Chooses where to connect: the application's own address first, and another kind of address at each
 * reconnection, so that a blocked or broken way to the service is left.
 */
export class ConnectionAddress {
  private kind: AddressKind = "INITIAL";
  private readonly sitesWithoutAnycast = new Set<Site>();

  getFirst(isBinary: boolean): string {
    const { disableIndependentDomain } = readInstance();
    const fixedAddress = findFixedAddress();
    if (!fixedAddress) this.kind = disableIndependentDomain ? "DEFAULT" : "INITIAL";
    return buildUrl(fixedAddress || this.findAddress(this.kind), isBinary);
  }

  getNext(isBinary: boolean): string {
    return buildUrl(findFixedAddress() || this.rotate(), isBinary);
  }

  private rotate(): string {
    const nextKind = this.findNextKind();
    if (!nextKind) return this.findAddress("DEFAULT");

    if (this.kind === "ANYCAST") this.sitesWithoutAnycast.add(readSite());
    this.kind = nextKind;
    return this.findAddress(nextKind);
  }

  /** None when the last kind of the row is reached: from then on the default address serves. */
  private findNextKind(): AddressKind | undefined {
    const addresses = readSiteAddresses();
    const backupKind = addresses.BACKUP_CN ? "BACKUP_CN" : undefined;
    const hasAnycast =
      IN_BROWSER && Boolean(addresses.ANYCAST) && !this.sitesWithoutAnycast.has(readSite());
    const anycastKind = hasAnycast ? "ANYCAST" : undefined;

    switch (this.kind) {
      case "INITIAL":
        return "DEFAULT";
      case "DEFAULT":
        return "IPV6";
      case "IPV6":
        return "BACKUP";
      case "BACKUP":
        return IN_BROWSER ? "BACKUP_WEB_ONLY" : backupKind;
      case "BACKUP_WEB_ONLY":
        return backupKind ?? anycastKind;
      case "BACKUP_CN":
        return anycastKind ?? "DEFAULT";
      case "ANYCAST":
        return "DEFAULT";
    }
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
