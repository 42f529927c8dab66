/*
 * Carries out what the user can do with a contact, from changing a remark to opening a chat, and
 * tells them how it ended. Most operations hand their service call to tellOutcome, which turns a
 * returned text into a success toast and any error into the failure toast, so callers get no
 * rejection from a failed request. Opening a chat goes another way: canChatWith first checks
 * people and tells the reason for a refusal, then the conversation is switched. Nothing is kept
 * here between calls.
 */
import {
  QEPChatEngine,
  QEPConversationService,
  QEPFriendService,
  QEPGroupService,
  QEPUserService,
} from "#chat-engine";
import type { TextIn } from "#texts";

import { showToast } from "../../common/toast/show-toast.ts";
import { QEPGlobal } from "../../page/global.ts";
import { getAppServices } from "../../shared/app-services.ts";
import { ToastType } from "../../shared/constants.ts";
import { showFailure } from "../../shared/failure-texts.ts";
import { translate } from "../../shared/translate.ts";
import { getContactID, type ContactRecord, type Group } from "./contact-record.ts";
import { isFriend } from "./friendship.ts";

const LONGEST_REMARK_BYTES = 96;
/**
 * UTF-16 units up to this value count as one byte, higher ones as two.
 */
const LAST_SINGLE_BYTE_UNIT = 0xff;

type ContactText = TextIn<"QEPContact">;

/**
 * Handed to the friend service unchanged, so the field names must stay those that addFriend
 * expects.
 */
export interface FriendRequest {
  readonly to: string;
  readonly source: string;
  readonly remark?: string;
  readonly wording?: string;
}

export async function updateContactRemark(userID: string, remark: string): Promise<void> {
  // Checked before the service is asked, so a remark that is too long costs no request. Exactly 96
  // is still allowed.
  if (countBytes(remark) > LONGEST_REMARK_BYTES) {
    return tellFailure("修改备注失败: 备注长度不得超过 96 字节");
  }
  const friends = QEPFriendService.getInstance();
  await tellOutcome("修改备注失败", async () => {
    await friends.updateFriend({ userID, remark });
    // The remark is saved, whether or not the list can be read again now.
    await friends.getFriendList().catch(() => {});
    return "修改备注成功";
  });
}

/** Each loses the other as a friend. */
export async function removeFriend(userID: string): Promise<void> {
  const { SNS_DELETE_TYPE_BOTH } = QEPChatEngine.getInstance().TYPES;
  await tellOutcome("删除好友失败", async () => {
    const { data } = await QEPFriendService.getInstance().deleteFriend({
      userIDList: [userID],
      type: SNS_DELETE_TYPE_BOTH,
    });
    // The request can succeed without the deletion having happened. Throwing here leads to the
    // failure text instead of the success text.
    if (data.successUserIDList[0]?.userID !== userID) throw new Error(`${userID} was not deleted.`);
    return "删除好友成功";
  });
}

export async function addFriendFromContact(request: FriendRequest): Promise<void> {
  await tellOutcome("申请发送失败", async () => {
    await QEPFriendService.getInstance().addFriend(request);
    return "申请已发送";
  });
}

/** Answers whether the two are friends now. */
export async function acceptFriendApplicationFromContact(userID: string): Promise<boolean> {
  const type = QEPChatEngine.getInstance().TYPES.SNS_APPLICATION_AGREE_AND_ADD;
  // The only operation that passes on the answer of tellOutcome: true after the service has
  // accepted, false after a failure that was already told.
  return tellOutcome("同意好友申请失败", async () => {
    await QEPFriendService.getInstance().acceptFriendApplication({ userID, type });
    return "添加好友成功";
  });
}

export async function refuseFriendApplicationFromContact(userID: string): Promise<void> {
  await tellOutcome("拒绝好友申请失败", async () => {
    await QEPFriendService.getInstance().refuseFriendApplication(userID);
    return "拒绝成功";
  });
}

/**
 * Success shows no toast, since the work returns no text. The callback runs only once the service
 * has answered; after a failure it is not called.
 */
export async function addToBlacklistFromContact(userID: string, done?: () => void): Promise<void> {
  await tellOutcome("加入黑名单失败", async () => {
    await QEPUserService.getInstance().addToBlacklist({ userIDList: [userID] });
    done?.();
  });
}

export async function removeFromBlacklistFromContact(
  userID: string,
  done?: () => void,
): Promise<void> {
  await tellOutcome("移除黑名单失败", async () => {
    await QEPUserService.getInstance().removeFromBlacklist({ userIDList: [userID] });
    done?.();
  });
}

export async function joinGroupFromContact(groupID: string, applyMessage?: string): Promise<void> {
  const { TYPES } = QEPChatEngine.getInstance();
  // Joining can end in three ways that are not errors, each with its own text. For any other
  // status the lookup gives undefined, and no toast appears.
  const textByStatus = new Map<string, ContactText>([
    [TYPES.JOIN_STATUS_WAIT_APPROVAL, "等待管理员同意"],
    [TYPES.JOIN_STATUS_SUCCESS, "加群成功"],
    [TYPES.JOIN_STATUS_ALREADY_IN_GROUP, "您已是群成员"],
  ]);
  await tellOutcome("申请入群失败", async () => {
    const { data } = await QEPGroupService.getInstance().joinGroup({ groupID, applyMessage });
    return textByStatus.get(data.status);
  });
}

export async function quitGroupFromContact(groupID: string): Promise<void> {
  await tellOutcome("退出群组失败", async () => {
    await QEPGroupService.getInstance().quitGroup(groupID);
    return "退出群组成功";
  });
}

export async function dismissGroupFromContact(groupID: string): Promise<void> {
  await tellOutcome("解散群聊失败", async () => {
    await QEPGroupService.getInstance().dismissGroup(groupID);
    // Results of a search may still show the group.
    (QEPGlobal.updateContactSearch as (() => void) | undefined)?.();
    return "解散群聊成功";
  });
}

/** Answers whether the chat is open now; the user has been told why not. */
export async function enterConversationFromContact(contact: ContactRecord): Promise<boolean> {
  const isGroup = contact.kind === "group";
  // Groups skip the check, which is about two people. For a person, canChatWith has already told
  // the reason, so no second text is shown here.
  if (!isGroup && !(await canChatWith(contact))) return false;

  // The prefix tells the engine which kind of chat is meant: group "team" becomes "GROUPteam",
  // user "lin" becomes "C2Clin".
  const conversationID = `${isGroup ? "GROUP" : "C2C"}${getContactID(contact)}`;
  try {
    await QEPConversationService.getInstance().switchConversation(conversationID);
    return true;
  } catch (error) {
    console.warn(`enterConversationFromContact: ${conversationID} could not be opened.`, error);
    tellFailure("进入会话失败");
    return false;
  }
}

/**
 * Whether a one-to-one chat may be opened: both are friends, and the account service lets them talk.
 * The user is told which of the two is missing.
 */
export async function canChatWith(person: Exclude<ContactRecord, Group>): Promise<boolean> {
  try {
    // Friendship comes first: for somebody who is no friend the app is not asked, and just one
    // reason is shown.
    if (!(await isFriend(person))) {
      tellFailure("请先添加好友并等待对方同意");
      return false;
    }

    const isAllowed = await getAppServices().canInteractWith(person.userID);
    if (!isAllowed) tellFailure("普通群成员之间不能私聊");
    return isAllowed;
  } catch (error) {
    // A failed check is neither of the two refusals, so the text comes from the error itself. The
    // chat stays closed.
    showFailure(error);
    return false;
  }
}

/** Does the work and shows how it ended: the text that it answers, or the one for a failure. Answers whether it worked. */
async function tellOutcome(
  failureText: ContactText,
  work: () => Promise<ContactText | undefined | void>,
): Promise<boolean> {
  try {
    // Awaited inside the try, so that a rejected request ends in the catch below.
    const successText = await work();
    if (successText) showToast({ message: textOf(successText), type: ToastType.SUCCESS });
    return true;
  } catch (error) {
    // The cause goes to the console only; the user sees the general text.
    console.warn(`${failureText}.`, error);
    tellFailure(failureText);
    return false;
  }
}

function tellFailure(text: ContactText): void {
  showToast({ message: textOf(text), type: ToastType.ERROR });
}

function textOf(text: ContactText): string {
  // The texts double as keys below "QEPContact", which is why the callers pass Chinese strings.
  return translate(`QEPContact.${text}`);
}

/** As the service counts: a Chinese character is two bytes long. */
function countBytes(text: string): number {
  let count = 0;
  // Goes by UTF-16 units, not by characters: "备x" gives 2 + 1 = 3, and an emoji made of two units
  // gives 4.
  for (let place = 0; place < text.length; place++) {
    count += text.charCodeAt(place) > LAST_SINGLE_BYTE_UNIT ? 2 : 1;
  }
  return count;
}
