import type { FindingAndQuoting } from "./finding-and-quoting.ts";

/** What the client can do with messages once the plug-in `MessageEnhancer` is installed. */
export interface MessageEnhancerOperations extends Pick<
  FindingAndQuoting,
  "findMessage" | "createQuoteMessage"
> {}
