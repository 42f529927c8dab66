import { autoIncrementIndex } from "./chat-message.ts";
import {
  createAndroidPushInfo,
  createApnsPushInfo,
  createOfflinePushInfo,
  getAndroidSoundName,
} from "./offline-push.ts";
import { parseServerPushMessageElement } from "./parsing/elements.ts";
import { parseServerGroupMessage } from "./parsing/group-message.ts";
import {
  parseServerPushC2CModifyMessage,
  parseServerPushGroupModifyMessage,
} from "./parsing/modification-notice.ts";
import { parseServerPushMessage } from "./parsing/one-to-one-message.ts";
import {
  filterValidMessages,
  shouldStoreMessage,
  updateConversationFields,
} from "./parsing/received-messages.ts";

/** What plug-ins use to read, check and send messages. */
export const messageHelper = {
  autoIncrementIndex,
  createAndroidPushInfo,
  createApnsPushInfo,
  createOfflinePushInfo,
  filterValidMessages,
  getAndroidSoundName,
  parseServerGroupMessage,
  parseServerPushC2CModifyMessage,
  parseServerPushGroupModifyMessage,
  parseServerPushMessage,
  parseServerPushMessageElement,
  shouldStoreMessage,
  updateConversationFields,
};
