import { KitConstants } from "#chat-engine";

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
}

export const aiRobotManager = new AiRobotManager();
