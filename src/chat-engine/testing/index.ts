/** For tests of this room and of those that build on it. */
export { FakeChatClient } from "./fake-chat-client.ts";
export {
  sampleConversation,
  sampleLastMessage,
  sampleMessage,
  sampleProfile,
} from "./sample-records.ts";
