import type { FacesAndLocations } from "./faces-and-locations.ts";
import type { FindingAndQuoting } from "./finding-and-quoting.ts";
import type { Forwarding } from "./forwarding.ts";
import type { Mentions } from "./mentions.ts";
import type { Resending } from "./resending.ts";

/** What the client can do with messages once the plug-in `MessageEnhancer` is installed. */
export interface MessageEnhancerOperations
  extends
    Pick<FindingAndQuoting, "findMessage" | "createQuoteMessage">,
    Pick<FacesAndLocations, "createFaceMessage" | "createLocationMessage">,
    Pick<Mentions, "createTextAtMessage">,
    Pick<Forwarding, "createForwardMessage">,
    Pick<Resending, "resendMessage"> {}
