/*
 * Turns one step of a call into the line shown in the chat. callRecordText chooses by the step's
 * action, then by group or one-to-one chat. Group lines mostly put a name in front of the text;
 * one-to-one lines depend on who began the call, which textForSide decides.
 */
import { isInvitation, SignalingActionType, type ReceivedCall } from "#messaging";
import type { TextIn } from "#texts";

import type { CallSignaling } from "./call-signaling.ts";

interface CallParticipants {
  /** By the chat in which the record stands, whatever group the record names. */
  readonly isGroup: boolean;
  /** As it is shown in the line. */
  readonly senderName: string;
  /**
   * Read for a group call that nobody answered: the inviter's record names the invitees, an
   * invitee's record names himself.
   */
  readonly isSenderInviter: boolean;
  /**
   * Chooses between the wordings for caller and called in one-to-one chats.
   */
  readonly isInviterMe: boolean;
  /** Asked for only when the line names them. */
  getInviteeNames(): string;
}

type CallText = TextIn<"message.custom">;

interface CallTexts {
  t(key: CallText): string;
  /** Whether the language tables have that text. */
  has(key: CallText): boolean;
}

/** The line that a call leaves in a chat; empty for steps that leave none. */
export function callRecordText(
  { actionType, call }: CallSignaling,
  people: CallParticipants,
  texts: CallTexts,
): string {
  // t is called without its object from here on, so it must not rely on this.
  const { t } = texts;
  const { isGroup, senderName } = people;

  switch (actionType) {
    case SignalingActionType.INVITE:
      return inviteText(call, people, t);
    case SignalingActionType.CANCEL_INVITE:
      if (isGroup) return `${senderName} ${t("group.取消通话")}`;
      return textForSide(people, texts, {
        inviter: "已取消",
        invitee: "对方已取消",
        both: "取消通话",
        newKey: "已取消",
      });
    case SignalingActionType.ACCEPT_INVITE:
      // Accepting a switch between audio and video counts as the switch, not as answering the
      // call.
      return switchText(call, t) ?? (isGroup ? `${senderName} ${t("group.已接听")}` : t("已接听"));
    case SignalingActionType.REJECT_INVITE:
      if (isGroup) return `${senderName} ${t("group.拒绝通话")}`;
      return textForSide(people, texts, {
        inviter: call?.isBusy ? "对方忙线中" : "对方已拒绝",
        invitee: call?.isBusy ? "忙线未接听" : "已拒绝",
        both: "拒绝通话",
        newKey: "已拒绝",
      });
    case SignalingActionType.INVITE_TIMEOUT: {
      const switched = switchText(call, t);
      if (switched) return switched;
      if (!isGroup) {
        return textForSide(people, texts, {
          inviter: "对方无应答",
          invitee: "超时无应答",
          both: "无应答",
          newKey: "对方无应答",
        });
      }
      // Without names the line would begin with a space, which trimStart removes.
      const names = people.isSenderInviter ? people.getInviteeNames() : senderName;
      return `${names} ${t("group.无应答")}`.trimStart();
    }
    default:
      return "";
  }
}

function inviteText(
  call: ReceivedCall | undefined,
  { isGroup, senderName }: CallParticipants,
  t: CallTexts["t"],
): string {
  if (isGroup && isInvitation(call)) return `${senderName} ${t("group.发起通话")}`;
  // A hang-up arrives as an INVITE too, so the command tells it from a beginning call. Without
  // call details the line says that a call began.
  if (call?.command !== "hangup") return switchText(call, t) ?? t("发起通话");

  return isGroup ? t("通话结束") : `${t("通话时长")}${t("：")}${durationText(call.duration)}`;
}

function switchText(call: ReceivedCall | undefined, t: CallTexts["t"]): string | undefined {
  if (call?.command === "switchToAudio") return t("切换语音通话");
  if (call?.command === "switchToVideo") return t("切换视频通话");
  return undefined;
}

interface SideKeys {
  readonly inviter: CallText;
  readonly invitee: CallText;
  readonly both: CallText;
  /** Older language tables lack this key and have one text for both sides. */
  readonly newKey: CallText;
}

function textForSide(people: CallParticipants, { t, has }: CallTexts, keys: SideKeys): string {
  // The new key stands for the whole set: if the tables lack it, both sides read the same text.
  if (!has(keys.newKey)) return t(keys.both);
  return t(people.isInviterMe ? keys.inviter : keys.invitee);
}

/** "01:02:05". */
function durationText(seconds: number | undefined): string {
  if (seconds === undefined) return "";

  // 3725 seconds give 1.03, 2.08 and 5, rounded down to "01:02:05". Hours are not wrapped, so they
  // may pass 99.
  const parts = [seconds / 3600, (seconds / 60) % 60, seconds % 60];
  return parts.map((part) => String(Math.floor(part)).padStart(2, "0")).join(":");
}
