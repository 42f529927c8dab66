import type { IncomingHttpHeaders } from "node:http";
import { isIP } from "node:net";
import { isThisMachine, parseAddress } from "#common";
import type { WebReply } from "./web-request.ts";

/**
 * Uploaded files have a host name of their own, so that none of them can act for the page. It has the form that clients
 * ask of a picture's address, and browsers find this machine under it without any set-up.
 */
export const FILE_HOST = "files.localhost";

/**
 * Tells what the app's own page asks from what other websites ask in the same browser. Their pages name themselves as
 * the origin; a website whose name leads to this machine looks like the page itself, but for the name.
 */
export class OwnPage {
  private readonly names: ReadonlySet<string>;

  /** Under which names people open the page, beside this machine's own and IP addresses. */
  constructor(names: readonly string[]) {
    this.names = new Set(names.map((name) => name.toLowerCase()));
  }

  /** Programs and followed links name no origin. */
  hasSent({ host, origin }: IncomingHttpHeaders): boolean {
    const asked = parseAddress(`http://${host}`);
    if (!asked || !this.isOwnName(asked.hostname)) return false;
    if (origin === undefined) return true;

    const page = parseAddress(origin);
    if (!page || page.hostname === FILE_HOST) return false;
    // On this machine the page reaches sockets and files under other names than its own.
    const isNeighbour = isThisMachine(page.hostname) && isThisMachine(asked.hostname);
    if (isNeighbour && page.port === asked.port) return true;
    // Some proxies name the port also where browsers leave it out.
    return page.host === parseAddress(`${page.protocol}//${host}`)?.host;
  }

  private isOwnName(hostname: string): boolean {
    const isAddress = isIP(hostname.replace(/^\[(.*)\]$/, "$1")) !== 0;
    return isAddress || isThisMachine(hostname) || this.names.has(hostname);
  }
}

/** For whoever sets up a name or a proxy, and finds it in the browser's tools. */
export function refuseForeign({ host, origin = "missing" }: IncomingHttpHeaders): WebReply {
  const body =
    `The service answers its own page alone, but Host is ${host} and Origin is ${origin}. ` +
    "Both must have the same name and port, and HOST_NAMES that name.";
  return { status: 403, headers: { "Content-Type": "text/plain" }, body };
}
