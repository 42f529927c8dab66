import type { ChatMessage } from "../chat-message.ts";
import type { ChatConversation } from "../../conversations/chat-conversation.ts";
import type { UserProfile } from "../../records.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { EVENT } from "../../core/events/event-names.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { markReadByPeer } from "../peer-reading.ts";

/** Brings messages that are held here in line with what has been read and renamed since. */
export class MessageRefresh {
  constructor(private readonly core: PluginCore) {}

  /** As many incoming messages stay unread, from the newest on, as the conversation counts. */
  markLocalMessagesRead(conversationID: string): void {
    const conversation = this.getConversation(conversationID);
    if (!conversation || conversationID === TYPES.CONV_SYSTEM) return;

    const messages = this.core.message.messageDataHandler.getLocalMessageList(conversationID);
    const incoming = messages.filter(({ flow }) => flow === "in");
    const { unreadCount } = conversation;
    const isC2C = this.core.common.isC2CConv(conversationID);
    const revokedCount =
      isC2C && unreadCount > 0
        ? incoming.slice(-unreadCount).filter(({ isRevoked }) => isRevoked).length
        : 0;
    for (const message of messages) if (message.flow === "out") message.setIsRead(true);
    const readCount = Math.max(0, incoming.length - unreadCount - revokedCount);
    for (const message of incoming.slice(0, readCount)) message.setIsRead(true);
  }

  /** Groups show each sender's name of then, and how many have read a message is asked for on its own. */
  async refreshC2CMessages(
    conversationID: string,
    messages: readonly ChatMessage[],
  ): Promise<void> {
    if (!this.core.common.isC2CConv(conversationID)) return;

    await this.refreshSenderNames(conversationID);
    await this.updatePeerReadState(messages, conversationID);
  }

  /** A chat that is held here opens at once, also without a connection. An event tells what has been read. */
  async refreshHeldMessages(
    conversationID: string,
    messages: readonly ChatMessage[],
  ): Promise<void> {
    if (!this.core.common.isC2CConv(conversationID)) return;

    await this.refreshSenderNames(conversationID);
    this.updatePeerReadState(messages, conversationID).catch((error: unknown) =>
      console.debug(`How far ${conversationID} has been read is unknown:`, error),
    );
  }

  async refreshSenderNames(conversationID: string): Promise<void> {
    const peer = this.getConversation(conversationID)?.userProfile;
    if (!peer) return;

    const own = await this.getOwnProfile();
    const { messageDataHandler } = this.core.message;
    for (const message of messageDataHandler.getLocalMessageList(conversationID)) {
      const { nick, avatar } = (message.flow === "out" ? own : peer) ?? {};
      if (typeof nick === "string") message.nick = nick;
      if (typeof avatar === "string") message.avatar = avatar;
    }
  }

  async updatePeerReadState(
    messages: readonly ChatMessage[],
    conversationID: string,
  ): Promise<void> {
    const readTime =
      this.getConversation(conversationID)?.peerReadTime ||
      (await this.fetchPeerReadTime(conversationID));
    if (!readTime) return;

    const newlyRead = markReadByPeer(this.core, conversationID, messages, readTime);
    if (newlyRead.length === 0) return;

    const { notificationCenter } = this.core;
    const name = EVENT.MESSAGE_READ_BY_PEER;
    notificationCenter.emitOuterEvent(name, { name, data: newlyRead });
  }

  /** Names those who have revoked messages. A page without these names is better than none. */
  async fillRevokerInfo(messages: readonly ChatMessage[]): Promise<void> {
    const revoked = messages.filter(({ isRevoked, revoker }) => isRevoked && revoker);
    if (revoked.length === 0) return;

    try {
      const userIDList = [...new Set(revoked.map(({ revoker }) => revoker))];
      const { data } = await this.core.user.userProfile.getUserProfile({ userIDList });
      const profiles = new Map(data.map((profile) => [profile.userID, profile]));
      for (const message of revoked) {
        const profile = profiles.get(message.revoker);
        if (!profile) continue;

        const { userID, nick, avatar } = profile;
        message.revokerInfo = {
          ...message.revokerInfo,
          userID,
          nick: nick || "",
          avatar: avatar || "",
        };
      }
    } catch (error) {
      console.debug("The names of those who revoked messages are missing:", error);
    }
  }

  /** The profile that came with the login is kept up to date, so nearly no page waits for a request. */
  private async getOwnProfile(): Promise<UserProfile | undefined> {
    const { apiMap, appStore, common } = this.core;
    return (
      appStore.userStore.getUserProfile(common.getCurrentUserID()) ??
      (await apiMap.getMyProfile()).data
    );
  }

  private async fetchPeerReadTime(conversationID: string): Promise<number | undefined> {
    const { common } = this.core;
    const peer = conversationID.replace(TYPES.CONV_C2C, "");
    const answer = await common.buildAndSendPacket({
      servcmd: "openim.get_peer_read_time",
      data: { To_Account: [peer] },
    });
    return answer?.ReadTime?.[0];
  }

  private getConversation(conversationID: string): ChatConversation | undefined {
    return this.core.appStore.conversationStore.getConversation(conversationID);
  }
}
