import {
  BREAK_SOURCE,
  KitConstants,
  QEPChatService,
  ROBOT_PLUGIN,
  type MessageModel,
} from "#chat-engine";

import { ChatFeature, ChatFeatureConfig } from "../../../shared/feature-switches.ts";

const { C2C } = KitConstants.QEPChat.TYPE;
const ROBOT_USER_ID_PREFIX = "@RBT#";

/** The type of a chat with a robot, as the other kits are told. */
export const ROBOT_CHAT_TYPE = "aiRobot";

const featuresWithRobots: readonly string[] = [
  ChatFeature.CopyMessage,
  ChatFeature.DeleteMessage,
  ChatFeature.ForwardMessage,
  ChatFeature.ClearHistory,
];

/** Knows which chats are held with robots, and what one can do there. */
class AiRobotManager {
  isRobot(conversationID: string): boolean {
    return conversationID.startsWith(C2C + ROBOT_USER_ID_PREFIX);
  }

  /** Robots understand words alone, and nobody else sees what is said to them. */
  initAiRobotChat(): void {
    const features = ChatFeatureConfig.getInstance();
    features.hideQEPChatFeatures(Object.keys(ChatFeature));
    features.showQEPChatFeatures(featuresWithRobots);
    features.setChatType(ROBOT_CHAT_TYPE);
  }

  /** Asks whoever writes this answer to end it. */
  async sendBreakMessage({ from, sequence, random, time }: Partial<MessageModel>): Promise<void> {
    const msgKey = [sequence, random, time].join("_");
    const data = JSON.stringify({ chatbotPlugin: ROBOT_PLUGIN, src: BREAK_SOURCE, msgKey });
    try {
      await QEPChatService.getInstance().sendCustomMessage(
        { to: from ?? "", payload: { data } },
        // The list of chats goes on showing the answer.
        { messageControlInfo: { excludedFromLastMessage: true } },
      );
    } catch (error) {
      console.warn(`AiRobotManager: ${from} was not asked to stop.`, error);
    }
  }
}

export const aiRobotManager = new AiRobotManager();
