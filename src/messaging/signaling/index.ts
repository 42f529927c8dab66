/*
 * Builds the parts that handle invitations, connects them and registers their public operations
 * with the core. Sending and answering go to the SignalingApi, listening goes to the receiver, and
 * both work on one store of open invitations.
 */
import type { PluginCore } from "../core/plugin-services.ts";
import { ANY_TEXT, OPTIONAL_RECORD, REQUIRED_TEXT } from "../messages/parameter-rules.ts";
import { OnlineSignalingStore } from "./invitation-store.ts";
import { SignalingApi } from "./invitations.ts";
import { SignalingReceiver } from "./receiver.ts";
import { SignalingMessageBuilder } from "./signal-messages.ts";

const ANSWER_RULES = { inviteID: REQUIRED_TEXT, data: ANY_TEXT };

/**
 * Invitations to calls, and their answers. All of it comes with the page: invitations may arrive from the log-in on, and
 * a page that is being closed can still hang up, but load nothing more.
 */
export const Signaling = {
  name: "Signaling",

  install(core: PluginCore): void {
    // All three parts must share this store. With one of its own, the receiver would not find the
    // invitation that an incoming answer belongs to.
    const store = new OnlineSignalingStore(core);
    const invitations = new SignalingApi(core, store, new SignalingMessageBuilder(core, store));
    // The receiver needs the invitations too: it starts their expiry timers and notes there which
    // calls the user has joined.
    const receiver = new SignalingReceiver(core, store, invitations);

    const { registerApi, registerValidateConfig } = core.helper;
    registerApi({ apiName: "invite", context: invitations });
    registerApi({ apiName: "accept", context: invitations });
    registerApi({ apiName: "reject", context: invitations });
    registerApi({ apiName: "cancel", context: invitations });
    registerApi({ apiName: "modifyInvitation", context: invitations });
    registerApi({ apiName: "getSignalingInfo", context: invitations });
    // Listeners go through the receiver because the first one for new invitations also releases
    // those that have waited.
    registerApi({ apiName: "addSignalingListener", context: receiver });
    registerApi({ apiName: "removeSignalingListener", context: receiver });
    // Only the five operations that send something have entries here.
    registerValidateConfig({
      auth: { invite: true, accept: true, reject: true, cancel: true, modifyInvitation: true },
      params: {
        invite: {
          userID: REQUIRED_TEXT,
          data: ANY_TEXT,
          timeout: { required: false, rules: ["number"], allowEmpty: false },
          onlineUserOnly: { required: false, rules: ["boolean"], allowEmpty: false },
          offlinePushInfo: OPTIONAL_RECORD,
        },
        accept: ANSWER_RULES,
        reject: ANSWER_RULES,
        cancel: ANSWER_RULES,
        modifyInvitation: ANSWER_RULES,
      },
    });
  },
};
