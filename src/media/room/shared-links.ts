import type { MediaLink } from "./transport/link.ts";

/** What rides on the shared connection: the room tells it of a new one that took the old one's place. */
export interface SharedLink {
  installEvents(): void;
  onSinglePCReconnected(): Promise<void>;
}

/** Whether a link rides on the room's shared connection. */
export function isSharedLink<Kind extends MediaLink>(link: Kind): link is Kind & SharedLink {
  return "onSinglePCReconnected" in link;
}
