import { Allowance } from "./allowance.ts";

/** Screen and camera in the best quality take half of it. Whoever sends more would keep the thread from all others. */
const PACKETS = [2000, 1000] as const;
/** Browsers tell 20 times a second what has arrived. Each time may be about thousands of packets. */
const REPORTS = [100, 50] as const;
/** A request of a few bytes can ask for thousands. */
const REPAIRS = [1000, 500] as const;

/** People may be in calls on two devices, and some browsers open a connection for each person whom they watch. */
const ACCOUNT_PACKETS = [4000, 2000] as const;
const ACCOUNT_REPORTS = [600, 300] as const;
const ACCOUNT_REPAIRS = [2000, 1000] as const;
/**
 * In bytes. A browser needs some 800 to connect, which takes the thread as long as hundreds of packets, and one that opens a
 * connection for each person may enter a full room.
 */
const ACCOUNT_HANDSHAKES = [8000, 45_000] as const;

/** How much of a thread's time one account can take, whatever its clients send and report. */
export interface ClientAllowances {
  readonly packets: Allowance;
  /** Of how packets arrive. */
  readonly reports: Allowance;
  /** Packets that are asked for again. */
  readonly repairs: Allowance;
}

export interface AccountAllowances extends ClientAllowances {
  /** Bytes of what is said while connections begin. */
  readonly handshakes: Allowance;
}

export function allowAccount(): AccountAllowances {
  return {
    packets: new Allowance(...ACCOUNT_PACKETS),
    reports: new Allowance(...ACCOUNT_REPORTS),
    repairs: new Allowance(...ACCOUNT_REPAIRS),
    handshakes: new Allowance(...ACCOUNT_HANDSHAKES),
  };
}

export function allowConnection(account: ClientAllowances): ClientAllowances {
  return {
    packets: new Allowance(...PACKETS, account.packets),
    reports: new Allowance(...REPORTS, account.reports),
    repairs: new Allowance(...REPAIRS, account.repairs),
  };
}
