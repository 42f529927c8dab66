/*
 * Creates the objects that make, send, change, receive, store and load messages, and connects them
 * to the client. The constructor lets them register themselves, adds the rules for checking
 * parameters, and then listens for the end of a session, when the loaded history's state is reset.
 * `messageHelper` and `messageDataProtocol` offer plain functions beside these objects.
 */
import { registerValidateConfig } from "../core/api/api-registry.ts";
import { ChatCore } from "../core/client-hub.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import { MessageDataHandler } from "./local-message-lists.ts";
import { MessageAction } from "./message-action.ts";
import { MessageFactory } from "./message-factory.ts";
import { messageHelper } from "./message-helper.ts";
import {
  buildC2cRequest,
  buildGroupRequest,
  createMessagePackOptions,
  generateForbidCallbackControl,
  modifyC2CMessage,
  modifyGroupMessage,
  sendMessage,
} from "./message-requests.ts";
import { MessageSender } from "./message-sender.ts";
import { messageRules } from "./parameter-rules.ts";
import { MessageReceiver } from "./receiving/message-receiver.ts";
import { MessageHistory } from "./history/roaming-history.ts";
import {
  getC2CRoamingMessagesByAnchor,
  getGroupRoamingMessagesByAnchor,
  getRoamingMessages,
} from "./history/roaming-requests.ts";

/** All that the client does with messages, as modules and plug-ins reach it. */
export class MessageModule {
  readonly messageHelper = messageHelper;
  /**
   * The `sendMessage` in here is the bare request. Unlike the client's method of that name, it
   * leaves the message's status and the local lists alone.
   */
  readonly messageDataProtocol = {
    buildC2cRequest,
    buildGroupRequest,
    createMessagePackOptions,
    generateForbidCallbackControl,
    getC2CRoamingMessagesByAnchor,
    getGroupRoamingMessagesByAnchor,
    getRoamingMessages,
    modifyC2CMessage,
    modifyGroupMessage,
    sendMessage,
  };
  readonly messageFactory = new MessageFactory();
  readonly messageSender = new MessageSender();
  readonly messageAction = new MessageAction();
  readonly messageReceiver = new MessageReceiver();
  readonly messageDataHandler = new MessageDataHandler();
  readonly messageHistory = new MessageHistory();

  /**
   * Registers API methods, so a registry that is to be emptied must be reset before the module is
   * made, not after.
   */
  constructor() {
    this.messageSender.init();
    this.messageFactory.init();
    this.messageAction.init();
    this.messageReceiver.init();
    this.messageDataHandler.init();
    registerValidateConfig(messageRules);

    const { notificationCenter } = ChatCore;
    // `reset` is passed unbound, so the module goes along as its context.
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.reset, this);
  }

  private reset(): void {
    this.messageHistory.reset();
  }
}
