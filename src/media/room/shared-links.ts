import type { Link, SharedLink } from "../base/contracts.ts";

/** Whether a link rides on the room's shared connection. */
export function isSharedLink<Kind extends Link>(link: Kind): link is Kind & SharedLink {
  return "onSinglePCReconnected" in link;
}
