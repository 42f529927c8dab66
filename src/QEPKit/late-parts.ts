import { loadForwarding } from "#chat-engine";
import { isPC } from "#common";

import { loadManageGroupPanel } from "./components/QEPGroup/management/load-panel.ts";

/**
 * What is fetched before somebody asks for it, in the order in which people need it. The robots' answers aren't: what
 * reads their Markdown is large, and few people have a robot.
 */
export const lateParts: readonly (() => Promise<unknown>)[] = [
  () => import("./components/QEPChat/toolbar/MessageInputToolbar.vue"),
  () => import("./components/QEPChat/message-tool/MessageTool.vue"),
  () => import("./components/QEPChat/toolbar/emoji-picker/EmojiPickerDialog.vue"),
  () => import("./components/QEPChat/message-elements/late-elements.ts"),
  () => import("./components/QEPContact/ContactBook.vue"),
  () => import("./components/QEPSearch/SearchContainer.vue"),
  () => import("./components/QEPConversation/ConversationActionsMenu.vue"),
  () => import("./components/QEPChat/image-previewer/ImagePreviewer.vue"),
  () => import("./components/QEPChat/message-input/MessageInputQuote.vue"),
  () => import("./components/QEPChat/message-input/mentions/MentionList.vue"),
  () => import("./components/QEPChat/message-elements/text/LinkedText.vue"),
  () => import("./components/QEPChat/message-list/ResendDialog.vue"),
  () => import("./components/QEPSearch/ConversationSearch.vue"),
  loadManageGroupPanel,
  () => import("./components/QEPChat/forwarding/ForwardDialog.vue"),
  loadForwarding,
  () => import("./components/QEPChat/forwarding/MultipleSelectPanel.vue"),
  () => import("./components/QEPChat/reactions/QEPEmojiPluginDetail.vue"),
  () => import("./components/QEPChat/read-receipts/ReadReceiptPanel.vue"),
  () => import("./components/QEPContact/friend-picker/SelectFriendPanel.vue"),
  () => import("./components/QEPGroup/creation/CreateGroupPanel.vue"),
  () => import("./components/QEPGroup/SelectMember.vue"),
  () => import("./components/QEPChat/toolbar/calls/UserSelector.vue"),
  () => import("./components/QEPChat/message-list/GroupApplicationTips.vue"),
  () => import("./components/QEPChat/message-elements/merged/MergedMessageDetail.vue"),
  () => import("./components/QEPChat/translation/MessageTranslate.vue"),
  () => import("./components/QEPChat/translation/MessageConvert.vue"),
  () => import("./components/QEPChat/toolbar/history/ClearHistoryButton.vue"),
  () => import("./components/QEPChat/toolbar/evaluation/EvaluationForm.vue"),
  () => import("./common/date-picker/DatePicker.vue"),
  () =>
    isPC
      ? import("./components/QEPChat/message-input/rich-editor/rich-editor.ts")
      : import("./components/QEPChat/message-input/plain-editor/mobile-keyboard.ts"),
];
