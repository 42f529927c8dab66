/** What browsers have and Node lacks, so that the messaging client also runs in unit tests and benchmarks. */
import dns from "node:dns";
import { WebSocket } from "ws";

/** Frames that come together are told one after another, so that what one has caused ends before the next. */
class BrowserSocket extends WebSocket {
  constructor(address: string | URL, protocols?: string | string[]) {
    super(address, protocols, { allowSynchronousEvents: false });
  }
}

/** Each text is a field, as in browsers: whoever looks for keys lists them. */
class PageStorage {
  [key: string]: unknown;

  getItem(key: string): string | null {
    return Object.hasOwn(this, key) ? (this[key] as string) : null;
  }

  setItem(key: string, text: string): void {
    this[key] = String(text);
  }

  removeItem(key: string): void {
    delete this[key];
  }
}

// Tests of screens bring a storage of their own.
const { localStorage = new PageStorage() } = globalThis;
Object.assign(globalThis, { WebSocket: BrowserSocket, localStorage });

/** Browsers take every name below "localhost" for this machine, Node asks the network for it. */
const lookupOnNetwork = dns.lookup as (name: string, ...rest: unknown[]) => void;
dns.lookup = ((name: string, ...rest: unknown[]) =>
  lookupOnNetwork(
    name.endsWith(".localhost") ? "127.0.0.1" : name,
    ...rest,
  )) as unknown as typeof dns.lookup;
