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

/** A machine knows its own names at once. */
const LONGEST_SEARCH_MS = 1_000;

let differences: Partial<ServiceSettings> = {};
/** Whether the browser finds this machine under names such as "files.localhost". Safari knows "localhost" alone. */
let hasFurtherNames = true;
let search: Promise<void> | undefined;

/** Fills in what differs from the services of the page's own host. Takes effect with the next `create`. */
export function setServiceSites(changes: Partial<ServiceSettings>): void {
  differences = { ...differences, ...changes };
}

export function getServiceSettings(): ServiceSettings {
  return { ...findOwnServices(), ...differences };
}

/** Before the first `create`: finds out which names lead to the services. */
export function findServices(): Promise<void> {
  return (search ??= tryFurtherNames());
}

async function tryFurtherNames(): Promise<void> {
  const { fileAddress, downloadAddress } = findOwnServices();
  if (fileAddress === downloadAddress) return;

  try {
    const signal = AbortSignal.timeout(LONGEST_SEARCH_MS);
    await fetch(fileAddress, { method: "HEAD", mode: "no-cors", signal });
  } catch {
    hasFurtherNames = false;
  }
}

export function getSiteAddresses(site: Site, isTest: boolean): SiteAddresses {
  const { addresses, sites, testAddresses, testSites } = getServiceSettings();
  const production = sites[site] ?? addresses;
  return isTest ? (testSites[site] ?? testAddresses ?? production) : production;
}

/** The host that served the page. On this machine sockets and files have names of their own where browsers find them. */
function findOwnServices(): ServiceSettings {
  const page = globalThis.location ?? new URL("http://localhost");
  const { protocol, hostname, host, port, origin } = page;
  const scheme = protocol === "https:" ? "wss:" : "ws:";
  const ownAddress = `${scheme}//${host}`;
  const services = { sites: {}, testSites: {}, diagnosisAddress: "", downloadAddress: origin };
  if (!hasFurtherNames || !isThisMachine(hostname)) {
    return { ...services, addresses: { DEFAULT: ownAddress }, fileAddress: origin };
  }

  const place = `localhost${port && `:${port}`}`;
  return {
    ...services,
    addresses: { DEFAULT: `${scheme}//ws.${place}`, BACKUP: ownAddress },
    // What people send has another name than the page.
    fileAddress: `http://files.${place}`,
  };
}
