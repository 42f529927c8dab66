import {
  KitConstants,
  QEPCore,
  QEPReport,
  ReportedFeature,
  type ExtensionItem,
} from "#chat-engine";

import { ChatFeatureConfig } from "../../../shared/feature-switches.ts";
import { markTaskDone } from "../../../shared/onboarding-tasks.ts";
import { ROBOT_CHAT_TYPE } from "../robots/ai-robot-manager.ts";

/** The names of the items that the toolbar treats in a way of their own. */
export const ToolName = {
  VOICE_CALL: "voiceCall",
  VIDEO_CALL: "videoCall",
  SEARCH: "search",
  QUICK_ROOM: "quickRoom",
} as const;

const { EXTENSION, TYPE } = KitConstants.QEPChat;

/** What the other kits add to the toolbar of the open chat, in the order in which they came into the page. */
export function loadExtensionItems(isSearchOffered: boolean): readonly ExtensionItem[] {
  const chatType = ChatFeatureConfig.getInstance().getChatType();
  const isCustomerService = chatType === TYPE.CUSTOMER_SERVICE;
  if (isCustomerService) markTaskDone("customerService");

  const params = { chatType, ...(isCustomerService && { filterVoice: true, filterVideo: true }) };
  const items = QEPCore.getInstance()
    .getExtensionList(EXTENSION.INPUT_MORE.EXT_ID, params)
    .filter((item) => {
      if (item.data.name === ToolName.SEARCH) return isSearchOffered;
      return !isCall(item) || chatType !== ROBOT_CHAT_TYPE;
    });
  for (const item of items) reportOffer(item);
  return items;
}

export function isCall({ data }: ExtensionItem): boolean {
  return data.name === ToolName.VOICE_CALL || data.name === ToolName.VIDEO_CALL;
}

function reportOffer({ data }: ExtensionItem): void {
  const report = QEPReport.getInstance();
  const { CALL_BUTTON, ROOM_BUTTON } = ReportedFeature;
  if (data.name === ToolName.VOICE_CALL) report.reportFeature(CALL_BUTTON, "voice-call");
  if (data.name === ToolName.VIDEO_CALL) report.reportFeature(CALL_BUTTON, "video-call");
  if (data.name === ToolName.QUICK_ROOM) report.reportFeature(ROOM_BUTTON);
}
