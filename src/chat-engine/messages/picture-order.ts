import { TYPES, type ChatMessage } from "#messaging";

import type { SendOptions } from "./message-options.ts";

/** Small pictures are uploaded sooner than large ones. They reach a chat in the order in which they were sent all the same. */
export class PictureOrder {
  private readonly newest = new Map<ChatMessage["conversationID"], Promise<unknown>>();

  /** A picture is told to wait until the one before it in its chat has been sent, or has failed. */
  async send<Answer>(
    { type, conversationID }: ChatMessage,
    options: SendOptions | undefined,
    send: (options?: SendOptions) => Promise<Answer>,
  ): Promise<Answer> {
    if (type !== TYPES.MSG_IMAGE) return send(options);

    const after = Promise.allSettled([options?.after, this.newest.get(conversationID)]);
    const sending = send({ ...options, after });
    this.newest.set(conversationID, sending);
    try {
      return await sending;
    } finally {
      if (this.newest.get(conversationID) === sending) this.newest.delete(conversationID);
    }
  }
}
