/*
 * Holds the table of what the message menu can offer and picks from it for a given message.
 * `findTools` rules out risky, revoked and deleted messages, then keeps the entries whose feature
 * is switched on and whose own condition holds, in the order of the table. The chosen entry's
 * `run` acts through the message, the store or `CopyManager`. Entries wrapped in `whenFinished`
 * answer with a toast while a robot is still writing.
 */
import {
  payloadOf,
  QEPChatEngine,
  QEPStore,
  readRobotAnswer,
  type MessageModel,
  type ServiceErrorCode,
} from "#chat-engine";
import { isPC } from "#common";
import type { TextIn } from "#texts";

import {
  convertToTextIcon,
  copyIcon,
  deleteIcon,
  forwardIcon,
  openIcon,
  quoteIcon,
  recallIcon,
  selectSeveralIcon,
  translateIcon,
} from "../../../assets/icons/message-tool.ts";
import { showToast } from "../../../common/toast/show-toast.ts";
import { openAddress } from "../../../page/open-address.ts";
import { ToastType } from "../../../shared/constants.ts";
import { ChatFeatureConfig, type ChatFeatureName } from "../../../shared/feature-switches.ts";
import { markTaskDone } from "../../../shared/onboarding-tasks.ts";
import { translate } from "../../../shared/translate.ts";
import { emojiKeysToNames } from "../emoji/emoji-text.ts";
import { isTextShown, toggleText, type TextKind } from "../translation/shown-texts.ts";
import { isTranslatable, readTextOffers } from "../translation/translatable.ts";
import { CopyManager } from "./copy-manager.ts";

/** Something that one can do with a message. */
export interface MessageToolItem {
  /**
   * The switch for this feature has the last word: when it is off, the tool is missing whatever
   * `isOffered` says.
   */
  readonly feature: ChatFeatureName;
  /**
   * Without the "QEPChat." in front, which `toolText` adds.
   */
  readonly text: TextIn<"QEPChat">;
  readonly icon: string;
  readonly isHarmful?: boolean;
  /** What it shows below the message, and hides again. */
  readonly textKind?: TextKind;
  /**
   * Needs no check for revoked, deleted or risky messages, as `findTools` has sorted them out
   * before.
   */
  isOffered(message: MessageModel): boolean;
  /**
   * May return a promise that rejects: `recall` passes on failures other than a late recall, so
   * the caller has to deal with them.
   */
  run(message: MessageModel, selectSeveral: () => void): unknown;
}

const { TYPES } = QEPChatEngine.getInstance();
/**
 * `satisfies` ties each number to the engine's type, so a code that differs there no longer
 * compiles, while the import stays one of types only. The elements are `unknown` so that
 * `includes` accepts an unchecked `code`.
 */
const RECALL_TOO_LATE: readonly unknown[] = [
  20016 satisfies typeof ServiceErrorCode.REVOKE_TOO_LATE,
  10031 satisfies typeof ServiceErrorCode.GROUP_REVOKE_TOO_LATE,
];

/**
 * Neither a message still on its way nor a failed one passes.
 */
const isSent = ({ status }: MessageModel): boolean => status === "success";
/** The record of a call is no message of its sender's: by itself it would tell of another call. */
const isSentByPerson = (message: MessageModel): boolean =>
  isSent(message) && !message.getSignalingInfo();

/** In the order of the menu. */
const tools: readonly MessageToolItem[] = [
  {
    feature: "DownloadFile",
    text: "打开",
    icon: openIcon,
    isOffered: (message) => isPC && addressOf(message) !== undefined,
    // The `!` rests on `isOffered`, which has found an address for the same message.
    run: (message) => openAddress(addressOf(message)!),
  },
  {
    feature: "CopyMessage",
    text: "复制",
    icon: copyIcon,
    isOffered: (message) => message.type === TYPES.MSG_TEXT || Boolean(readRobotAnswer(message)),
    run: whenFinished((message) => {
      // A plain text comes first, then the answer of a robot. Either is only the fallback:
      // `copySelection` prefers what was marked when the menu opened.
      const text = payloadOf(message, TYPES.MSG_TEXT)?.text ?? readRobotAnswer(message)?.text;
      return CopyManager.getInstance().copySelection(emojiKeysToNames(text));
    }),
  },
  {
    feature: "RevokeMessage",
    text: "撤回",
    icon: recallIcon,
    isHarmful: true,
    isOffered: (message) => message.flow === "out" && isSentByPerson(message),
    run: recall,
  },
  {
    feature: "DeleteMessage",
    text: "删除",
    icon: deleteIcon,
    isHarmful: true,
    // Wider than `isSent` on purpose of the rule: a failed message can be deleted, one still being
    // sent cannot.
    isOffered: ({ status }) => status !== "unSend",
    run: whenFinished((message) => message.deleteMessage()),
  },
  {
    feature: "ForwardMessage",
    text: "转发",
    icon: forwardIcon,
    isOffered: isSentByPerson,
    run: whenFinished(({ ID }) =>
      QEPStore.getInstance().update("custom", "singleForwardMessageID", ID),
    ),
  },
  {
    feature: "QuoteMessage",
    text: "引用",
    icon: quoteIcon,
    isOffered: isSentByPerson,
    run: (message) => message.quoteMessage(),
  },
  {
    feature: "TranslateMessage",
    text: "翻译",
    icon: translateIcon,
    textKind: "translateTextInfo",
    isOffered: (message) =>
      isSent(message) && isTranslatable(payloadOf(message, TYPES.MSG_TEXT)?.text),
    run: (message) => toggleText("translateTextInfo", message),
  },
  {
    feature: "VoiceToText",
    text: "转文字",
    icon: convertToTextIcon,
    textKind: "voiceToTextInfo",
    // The offers are read anew at each call, so a change in the store counts from the next
    // `findTools` on.
    isOffered: (message) =>
      isSent(message) && message.type === TYPES.MSG_AUDIO && readTextOffers().hasVoiceToText,
    run: (message) => toggleText("voiceToTextInfo", message),
  },
  {
    feature: "MultiSelection",
    text: "多选",
    icon: selectSeveralIcon,
    isOffered: isSent,
    // Starting the selection is the caller's part; the message itself isn't used here.
    run: (_message, selectSeveral) => selectSeveral(),
  },
];

export function findTools(message: MessageModel): readonly MessageToolItem[] {
  if (message.hasRiskContent || message.isRevoked || message.isDeleted) return [];

  const features = ChatFeatureConfig.getInstance();
  return tools.filter((tool) => features.getFeatureConfig(tool.feature) && tool.isOffered(message));
}

export function toolText({ text, textKind }: MessageToolItem, message: MessageModel): string {
  // Undefined for tools without a `textKind`, which therefore keep their own label. A translation
  // already on display turns "翻译" into "隐藏".
  const isShown = textKind && isTextShown(textKind, message);
  return translate(`QEPChat.${isShown ? "隐藏" : text}`);
}

/** Where a picture, a video or a file can be looked at by itself. */
function addressOf(message: MessageModel): string | undefined {
  // `||` instead of `??`, so that an empty address counts as none and the next kind is tried.
  return (
    payloadOf(message, TYPES.MSG_FILE)?.fileUrl ||
    payloadOf(message, TYPES.MSG_VIDEO)?.remoteVideoUrl ||
    payloadOf(message, TYPES.MSG_IMAGE)?.imageInfoArray?.[0]?.url ||
    undefined
  );
}

/** The answer of a robot is left alone until it is complete. */
function whenFinished(run: (message: MessageModel) => unknown): MessageToolItem["run"] {
  return (message) => {
    // Only an explicit false holds the action back. For a message that is no robot answer the
    // value is undefined, and the action runs.
    if (readRobotAnswer(message)?.isFinished !== false) return run(message);
    return showToast({ message: translate("QEPChat.回答输出中，请稍后或点击停止回答") });
  };
}

async function recall(message: MessageModel): Promise<void> {
  try {
    await message.revokeMessage();
    // Comes after the await, so that a refused recall doesn't complete the task.
    markTaskDone("revokeMessage");
  } catch (error) {
    // The optional chaining also copes with a thrown null, which is then thrown on like other
    // failures.
    if (!RECALL_TOO_LATE.includes((error as { code?: unknown } | null)?.code)) throw error;
    showToast({ message: translate("QEPChat.已过撤回时限"), type: ToastType.ERROR });
  }
}
