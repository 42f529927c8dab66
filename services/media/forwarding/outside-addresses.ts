import { Resolver } from "node:dns/promises";
import { isIPv4 } from "node:net";
import { isThisMachine } from "#common";
import type { Address } from "./messages.ts";
import { setInterval } from "../../unattended.ts";

/** Homes get another address now and then. */
const LOOKUP_INTERVAL_MS = 60_000;

/** Somebody else's proxy may have any number, and browsers try each for a while. */
const MAX_ADDRESSES = 4;

/**
 * Where the service's names lead. Behind a router that translates addresses the machine itself doesn't know under which
 * one others reach it. Nobody waits for an answer: what is known by then is offered.
 */
export class OutsideAddresses {
  private readonly found = new Map<string, readonly string[]>();
  private readonly timer: NodeJS.Timeout;

  constructor(
    private readonly names: readonly string[],
    // It asks the name servers themselves: on the machine, its own name often leads back to it.
    private readonly resolver: Pick<Resolver, "resolve4" | "cancel"> = new Resolver(),
  ) {
    this.timer = setInterval(() => this.lookUp(), LOOKUP_INTERVAL_MS);
    void this.lookUp();
  }

  /** The router hands on the same port. */
  addTo(own: readonly Address[]): readonly Address[] {
    const known = new Set(own.map(({ ip }) => ip));
    const others = new Set([...this.found.values()].flat());
    const outside = [...others].filter((ip) => !known.has(ip) && !isThisMachine(ip));
    const [{ port }] = own;
    return [...own, ...outside.slice(0, MAX_ADDRESSES).map((ip) => ({ ip, port }))];
  }

  close(): void {
    clearInterval(this.timer);
    this.resolver.cancel();
  }

  /** What is an address already is known first, and so always among those that are offered. */
  private async lookUp(): Promise<void> {
    await Promise.all(
      this.names.map(async (name) => {
        try {
          this.found.set(name, isIPv4(name) ? [name] : await this.resolver.resolve4(name));
        } catch {
          // It leads nowhere, or no name server answers: then the last known address may still be right.
        }
      }),
    );
  }
}
