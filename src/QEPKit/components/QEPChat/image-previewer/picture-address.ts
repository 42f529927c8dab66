import { payloadOf, QEPChatEngine, type ImageContent, type MessageModel } from "#chat-engine";
import { isPC } from "#common";

const { TYPES } = QEPChatEngine.getInstance();
const GIF = 2;

/** In the chat there can be hundreds, which would all be scaled while somebody scrolls. Small forms of GIFs stand still. */
export function pictureInChat({ type = "", payload = {} }: Partial<MessageModel>): string {
  const content = payloadOf({ type, payload }, TYPES.MSG_IMAGE) ?? {};
  return content.imageFormat === GIF ? fullPicture(content) : smallPicture(content);
}

/** What fills a screen: a phone has no use for the full size. */
export function shownPicture(message: MessageModel): string {
  const content = payloadOf(message, TYPES.MSG_IMAGE) ?? {};
  return isPC ? fullPicture(content) : smallPicture(content);
}

/** Pictures that are still being sent, and those of some other clients, come in one size alone. */
export function smallPicture({ imageInfoArray }: Partial<ImageContent>): string {
  return imageInfoArray?.slice(0, 3).findLast(({ url }) => url)?.url ?? "";
}

export function fullPicture({ imageInfoArray }: Partial<ImageContent>): string {
  return imageInfoArray?.[0]?.url ?? "";
}
