import type { ConversationOperations } from "./conversations/conversation-operations.ts";
import type { FileOperations } from "./files/file-operations.ts";
import type { FriendOperations } from "./friends/friend-operations.ts";
import type { GroupOperations } from "./groups/group-operations.ts";
import type { MessageEnhancerOperations } from "./messages/enhancer-operations.ts";
import type { SearchOperations } from "./search/search-operations.ts";
import type { SignalingOperations } from "./signaling/signaling-operations.ts";

/** What the plug-ins add to the client. Each plug-in derives its part from its own classes and is named here. */
export interface PluginOperations
  extends
    ConversationOperations,
    FileOperations,
    FriendOperations,
    GroupOperations,
    MessageEnhancerOperations,
    SearchOperations,
    SignalingOperations {}
