import { isThisMachine } from "#common";

import type { Site } from "../shared/site.ts";

/**
 * The kinds of address that the client tries one after the other. "*" becomes the application ID in
 * `INITIAL`, and a random number in `BACKUP_WEB_ONLY`. A missing kind is reached under `DEFAULT`.
 */
export interface SiteAddresses {
  readonly DEFAULT: string;
  readonly INITIAL?: string;
  readonly IPV6?: string;
  readonly BACKUP?: string;
  readonly BACKUP_WEB_ONLY?: string;
  readonly BACKUP_CN?: string;
  readonly ANYCAST?: string;
}

export type AddressKind = keyof SiteAddresses;

/** Where a deployment has its services. Addresses have a scheme and a host, and no path. */
export interface ServiceSettings {
  /** The socket addresses of every site that has none of its own in `sites`. */
  readonly addresses: SiteAddresses;
  readonly sites: Partial<Record<Site, SiteAddresses>>;
  /** The same for clients that are created with `testEnv`; without it they use `addresses`. */
  readonly testAddresses?: SiteAddresses;
  readonly testSites: Partial<Record<Site, SiteAddresses>>;
  /** Asked for connection information when requests get no answer; empty when there is no such service. */
  readonly diagnosisAddress: string;
  /** Has the table of error texts. */
  readonly downloadAddress: string;
  /** Stands in for scheme and host of all files in messages; empty when their own lead to them. */
  readonly fileAddress: string;
}

let settings = findOwnServices();

/** Fills in what differs from the services of the page's own host. Takes effect with the next `create`. */
export function setServiceSites(changes: Partial<ServiceSettings>): void {
  settings = { ...settings, ...changes };
}

export function getServiceSettings(): ServiceSettings {
  return settings;
}

export function getSiteAddresses(site: Site, isTest: boolean): SiteAddresses {
  const { addresses, sites, testAddresses, testSites } = settings;
  const production = sites[site] ?? addresses;
  return isTest ? (testSites[site] ?? testAddresses ?? production) : production;
}

/**
 * The host that served the page. On this machine the socket has a host name of its own, which not
 * every browser finds: the page's name is the way round.
 */
function findOwnServices(): ServiceSettings {
  const { protocol, hostname, host, port, origin } = globalThis.location ?? {
    protocol: "http:",
    hostname: "localhost",
    host: "localhost",
    port: "",
    origin: "http://localhost",
  };
  const scheme = protocol === "https:" ? "wss:" : "ws:";
  const ownAddress = `${scheme}//${host}`;
  const localAddress = `${scheme}//ws.localhost${port && `:${port}`}`;
  return {
    addresses: isThisMachine(hostname)
      ? { DEFAULT: localAddress, BACKUP: ownAddress }
      : { DEFAULT: ownAddress },
    sites: {},
    testSites: {},
    diagnosisAddress: "",
    downloadAddress: origin,
    // Where there are more names than one, what people send has another than the page.
    fileAddress: isThisMachine(hostname) ? `http://files.localhost${port && `:${port}`}` : origin,
  };
}
