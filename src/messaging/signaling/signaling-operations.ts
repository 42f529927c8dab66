import type { SignalingApi } from "./invitations.ts";
import type { SignalingReceiver } from "./receiver.ts";

/** What the client can do with invitations once the plug-in is installed. */
export interface SignalingOperations
  extends
    Pick<
      SignalingApi,
      "invite" | "accept" | "reject" | "cancel" | "modifyInvitation" | "getSignalingInfo"
    >,
    Pick<SignalingReceiver, "addSignalingListener" | "removeSignalingListener"> {}
