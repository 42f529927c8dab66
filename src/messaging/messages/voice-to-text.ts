/*
 * Has the service turn the sound of a voice message into text. The service gets an address and not
 * the sound itself, along with the format read from that address and an engine chosen by language.
 * Without a recognisable format it fails before any request.
 */
import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { AudioContent } from "../payloads.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";

/**
 * Serves the default language and any that the table below does not have.
 */
const DEFAULT_ENGINE = "16k_zh-PY";
/**
 * Keys must match the caller's `language` exactly: "en-US" finds its engine, "en" falls back to
 * the default.
 */
const ENGINES = new Map([
  ["zh (cmn-Hans-CN)", "16k_zh"],
  ["en-US", "16k_en"],
  ["yue-Hant-HK", "16k_yue"],
  ["ja-JP", "16k_ja"],
  ["zh-PY", DEFAULT_ENGINE],
]);

/** Anywhere in the address: behind the name of the file there may be more. */
const AUDIO_FORMAT = /\.(wav|pcm|ogg-opus|speex|silk|mp3|m4a|aac|amr)/;
const UNKNOWN_AUDIO_FORMAT = 2119;

export class VoiceToTextConverter {
  constructor(private readonly core: PluginCore) {}

  async convertVoiceToText({
    message,
    language = "zh-PY",
  }: {
    readonly message: ChatMessage;
    readonly language?: string;
  }): Promise<ChatResponse<{ result: string }>> {
    const functionName = "convertVoiceToText";
    const address = this.getAudioAddress(message);
    // Takes the ending without its dot: "a.amr?size=2" gives "amr". Case counts, so ".AMR" is not
    // found. An empty address has no format either and ends in the error below.
    const format = AUDIO_FORMAT.exec(address)?.[1];
    if (!format) throw new ChatError({ code: UNKNOWN_AUDIO_FORMAT });

    try {
      const { CmdErrorCode: result, BytesResult: text = "" } =
        await this.core.common.buildAndSendPacket({
          servcmd: "im_open_speech.ws_sentence_recognition",
          data: {
            BytesUrl: address,
            BytesEngServiceType: ENGINES.get(language) ?? DEFAULT_ENGINE,
            BytesVoiceFormat: format,
            Uint32Sdkappid: this.core.store.get("instance")?.sdkAppId,
            Uint64SourceType: 0,
          },
        });
      // The recognition reports its own result within the answer. Success without any text gives
      // an empty result, not an error.
      if (result.ErrorCode === 0) return { code: 0, data: { result: text } };

      throw new ChatError({ functionName, code: result.ErrorCode, message: result.ErrorInfo });
    } catch (error) {
      throw toChatError(functionName, error);
    }
  }

  /** What the user has sent plays from this device, where the service can't hear it. */
  private getAudioAddress({ from, flow, payload }: ChatMessage): string {
    const { url = "", remoteAudioUrl = "" } = payload as Partial<AudioContent>;
    // Both conditions must hold: a message from this user that did not go out from here uses `url`
    // like those of others. A missing address becomes an empty one, which the format check then
    // refuses.
    return from === this.core.common.getCurrentUserID() && flow === "out" ? remoteAudioUrl : url;
  }
}
