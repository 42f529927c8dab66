/*
 * Translates a list of texts with a single request and returns the service's list of translations.
 * Failures of the request and refusals in its answer leave by the same catch.
 */
import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatResponse } from "../records.ts";

export class TextTranslator {
  constructor(private readonly core: PluginCore) {}

  async translateText({
    sourceTextList,
    sourceLanguage,
    targetLanguage,
  }: {
    readonly sourceTextList: readonly string[];
    /** "auto" lets the service find out. */
    readonly sourceLanguage: string;
    readonly targetLanguage: string;
  }): Promise<ChatResponse<{ translatedTextList: string[] }>> {
    const functionName = "translateText";
    const { store } = this.core;
    try {
      const { CmdErrorCode: result, TargetText = [] } = await this.core.common.buildAndSendPacket({
        servcmd: "im_open_translate.ws_batch_trans_text",
        data: {
          SourceText: [...sourceTextList],
          Source: sourceLanguage,
          Target: targetLanguage,
          FromAccount: store.get("login")?.tinyID,
          SDKAppID: store.get("instance")?.sdkAppId,
        },
      });
      // The answer carries a result of its own: a request can go through and its translation still
      // fail. Only 0 is success, and a missing list then becomes an empty one.
      if (result.ErrorCode === 0) return { code: 0, data: { translatedTextList: TargetText } };

      // Thrown inside the try on purpose of reaching `toChatError` like any other failure.
      throw new ChatError({ functionName, code: result.ErrorCode, message: result.ErrorInfo });
    } catch (error) {
      throw toChatError(functionName, error);
    }
  }
}
