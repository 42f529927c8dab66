import {
  QEPChatEngine,
  QEPConversationService,
  QEPGroupService,
  QEPStore,
  untilAnswered,
  type JumpTarget,
} from "#chat-engine";
import { isPC, isRecord, keepThroughReloads, takeKept } from "#common";
import { findReadingPlace } from "#QEPKit";

const KEPT_NAME = "openChat";

const { TYPES } = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();

/** The open chat is there again when the page has been loaded anew. What is written in it comes back as a draft. */
export function keepOpenChat(): void {
  keepThroughReloads(KEPT_NAME, describeOpenChat);
}

function describeOpenChat() {
  return {
    userID: QEPChatEngine.getInstance().getMyUserID(),
    conversationID: store.getData("conversation", "currentConversationID"),
    groupType: store.getData("conversation", "currentConversation")?.groupProfile?.type,
    readingPlace: findReadingPlace(),
  };
}

/** Begins to look whether the user presses anything, and answers how to ask. */
export function watchForPress(): () => boolean {
  let isPressed = false;
  const options = { capture: true, once: true };
  globalThis.addEventListener?.("pointerdown", () => (isPressed = true), options);
  return () => isPressed;
}

/** On a phone it would cover what the user has pressed meanwhile, and come under a finger on its way. */
export async function reopenChat(hasPressed: () => boolean): Promise<void> {
  const isTooLate = (): boolean =>
    store.getData("conversation", "currentConversationID") !== "" || (!isPC && hasPressed());

  const kept = takeKept(KEPT_NAME);
  if (!isRecord(kept) || !kept.conversationID) return;

  const conversationID = String(kept.conversationID);
  // Somebody else may have logged in since, or opened another chat from a notice.
  const isWanted = () => kept.userID === QEPChatEngine.getInstance().getMyUserID() && !isTooLate();
  if (!isWanted()) return;

  // The page may be loaded once more before the chat is there.
  keepThroughReloads(KEPT_NAME, () => (isWanted() ? kept : describeOpenChat()));
  try {
    await untilAnswered(async () => {
      const isThere = await enterGroup(conversationID, kept.groupType);
      if (!isThere || !isWanted()) return;

      await QEPConversationService.getInstance().switchConversation(conversationID);
      // It belongs to no other chat, should the user have opened one meanwhile.
      if (kept.readingPlace) {
        store.update("chat", "messageSource", kept.readingPlace as JumpTarget);
      }
    }, isWanted);
  } catch (error) {
    console.warn(`${conversationID} could not be opened again.`, error);
  } finally {
    keepOpenChat();
  }
}

/** A live group has let go of its guests with the page before. Other groups the user may have lost since. */
async function enterGroup(conversationID: string, groupType: unknown): Promise<boolean> {
  if (!conversationID.startsWith(TYPES.CONV_GROUP)) return true;

  const groupID = conversationID.slice(TYPES.CONV_GROUP.length);
  const groups = QEPGroupService.getInstance();
  if (groupType === TYPES.GRP_AVCHATROOM) {
    await groups.joinGroup({ groupID });
    return true;
  }
  const { groupList } = (await groups.getGroupList()).data;
  return groupList.some((group) => group.groupID === groupID);
}
