/** What browsers have and Node lacks, so that the messaging client also runs in unit tests and benchmarks. */
import dns from "node:dns";
import { WebSocket } from "ws";

/** Frames that come together are told one after another, so that what one has caused ends before the next. */
class BrowserSocket extends WebSocket {
  constructor(address: string | URL, protocols?: string | string[]) {
    super(address, protocols, { allowSynchronousEvents: false });
  }
}

Object.assign(globalThis, { WebSocket: BrowserSocket });

/** Browsers take every name below "localhost" for this machine, Node asks the network for it. */
const lookupOnNetwork = dns.lookup as (name: string, ...rest: unknown[]) => void;
dns.lookup = ((name: string, ...rest: unknown[]) =>
  lookupOnNetwork(
    name.endsWith(".localhost") ? "127.0.0.1" : name,
    ...rest,
  )) as unknown as typeof dns.lookup;
