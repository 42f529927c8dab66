import {
  QEPChatEngine,
  QEPChatService,
  QEPStore,
  QEPUserService,
  type MessageModel,
  type TextPart,
} from "#chat-engine";

import { translate } from "../../../shared/translate.ts";
import { getSplitResult } from "./mention-pieces.ts";

/** A piece of a translated text. Mentions stay as they are, and the value of a face is the address of its picture. */
export interface TranslatedPart {
  readonly type: "text" | "mention" | "face";
  readonly value: string;
}

const { TYPES } = QEPChatEngine.getInstance();

/** Everybody is mentioned in Chinese, whatever language the sender uses. */
const EVERYBODY = "所有人";

/** Translates messages, each once for as long as the page is open and the language stays the same. */
export class TranslationManager {
  private static instance: TranslationManager | undefined;

  private isUseCache = true;
  private translationCache = new Map<string, readonly TranslatedPart[]>();
  private targetLanguage = QEPStore.getInstance().getData("user", "targetLanguage");

  constructor() {
    QEPStore.getInstance().watch("user", {
      targetLanguage: (language) => {
        if (language !== this.targetLanguage) this.clear();
        this.targetLanguage = language;
      },
    });
  }

  static getInstance(): TranslationManager {
    return (this.instance ??= new TranslationManager());
  }

  async get({ ID }: Pick<MessageModel, "ID">): Promise<readonly TranslatedPart[]> {
    const cache = this.translationCache;
    const known = this.isUseCache ? cache.get(ID) : undefined;
    if (known) return known;

    const message = QEPStore.getInstance().getMessageModel(ID);
    if (!message) return [];

    const parts = await this.translateWords(await this.cutIntoParts(message));
    // Answers in a language that is no longer wanted end in a cache that nobody asks.
    cache.set(ID, parts);
    return parts;
  }

  clear(): void {
    this.translationCache = new Map();
  }

  disableCache(): void {
    this.isUseCache = false;
  }

  enableCache(): void {
    this.isUseCache = true;
  }

  async getTranslationStandard(sourceTextList: readonly string[]): Promise<readonly string[]> {
    const { data } = await QEPChatService.getInstance().translateText({
      sourceTextList,
      sourceLanguage: "auto",
    });
    return data.translatedTextList;
  }

  /** The mentions that a message can contain, as they are written. */
  async getNickList({ atUserList = [] }: Partial<MessageModel>): Promise<readonly string[]> {
    const names = new Set<string>();
    if (atUserList.includes(TYPES.MSG_AT_ALL)) {
      names.add(`@${EVERYBODY}`).add(`@${translate("QEPChat.所有人")}`);
    }
    const userIDList = atUserList.filter((userID) => userID !== TYPES.MSG_AT_ALL);
    if (userIDList.length > 0) {
      const { data } = await QEPUserService.getInstance().getUserProfile({ userIDList });
      for (const { nick, userID } of data) names.add(`@${nick || userID}`);
    }
    return [...names];
  }

  private async cutIntoParts(message: MessageModel): Promise<readonly TranslatedPart[]> {
    const { text } = message.getMessageContent();
    const textParts = Array.isArray(text) ? (text as readonly TextPart[]) : [];
    const names = await this.getNickList(message);
    return textParts.flatMap((part): readonly TranslatedPart[] =>
      part.name === "text" ? cutOutMentions(part.text, names) : [{ type: "face", value: part.src }],
    );
  }

  /** In one request. Blanks stay as they are. */
  private async translateWords(
    parts: readonly TranslatedPart[],
  ): Promise<readonly TranslatedPart[]> {
    const words = parts.filter(({ type, value }) => type === "text" && value.trim() !== "");
    if (words.length === 0) return parts;

    const translations = await this.getTranslationStandard(words.map(({ value }) => value));
    return parts.map((part) => {
      const place = words.indexOf(part);
      return place < 0 ? part : { type: "text", value: translations[place] ?? part.value };
    });
  }
}

function cutOutMentions(text: string, names: readonly string[]): readonly TranslatedPart[] {
  const { transSplitingList, atNickList } = getSplitResult(text, names);
  return transSplitingList.flatMap((value, index): readonly TranslatedPart[] => {
    const mention = atNickList.at(index);
    const words = { type: "text", value } as const;
    return mention === undefined ? [words] : [words, { type: "mention", value: mention }];
  });
}
