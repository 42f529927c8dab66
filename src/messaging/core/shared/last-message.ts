import { PREVIEW_KEY_BY_TYPE, PREVIEW_WORDS } from "../constants/message-previews.ts";
import { TYPES } from "../constants/public-types.ts";
import type { TextContent } from "../../payloads.ts";
import type { LastMessage } from "../../records.ts";
import { isInternational } from "./site.ts";

/** What a last message is made from: a message, another last message, or a part of either. */
export interface LastMessageSource {
  readonly time?: number;
  readonly lastTime?: number;
  readonly sequence?: number;
  readonly lastSequence?: number;
  readonly from?: string | null;
  readonly fromAccount?: string;
  readonly payload?: object | null;
  readonly type?: string;
  readonly isRevoked?: boolean;
  readonly cloudCustomData?: string;
  readonly _onlineOnlyFlag?: boolean;
  readonly onlineOnlyFlag?: boolean;
  readonly nick?: string;
  readonly nameCard?: string;
  readonly version?: number;
  readonly isPeerRead?: boolean;
  readonly revoker?: string | null;
}

export function buildLastMessage(source: LastMessageSource = {}): LastMessage {
  const type = source.type || "";
  const payload = source.payload || null;
  return {
    lastTime: source.time || source.lastTime || 0,
    lastSequence: source.sequence || source.lastSequence || 0,
    fromAccount: source.from || source.fromAccount || "",
    messageForShow: getMessagePreviewText(type, payload),
    payload,
    type,
    isRevoked: source.isRevoked || false,
    cloudCustomData: source.cloudCustomData || "",
    onlineOnlyFlag: source._onlineOnlyFlag || source.onlineOnlyFlag || false,
    nick: source.nick || "",
    nameCard: source.nameCard || "",
    version: source.version || 0,
    isPeerRead: source.isPeerRead || false,
    revoker: source.revoker || null,
  };
}

/** One line that stands for a message: its text, or the word for its kind. */
export function getMessagePreviewText(type: string, payload: object | null | undefined): string {
  if (!payload) return "";
  if (type === TYPES.MSG_TEXT) {
    const { text }: Partial<TextContent> = payload;
    return text || "";
  }

  const key = PREVIEW_KEY_BY_TYPE.get(type);
  return key ? t(key) : "";
}

/** The word in the language of the service's site, or the key itself when there is none. */
export function t(key: string): string {
  return PREVIEW_WORDS.get(key)?.[isInternational() ? 1 : 0] ?? key;
}
