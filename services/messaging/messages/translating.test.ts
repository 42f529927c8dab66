/*
 * These tests ask for translations and speech recognition through the command interface and
 * compare the texts or the error code that comes back. One messaging instance serves them all, as
 * neither command changes anything that another test reads.
 */
import { ErrorCode } from "#messaging/protocol";
import { expect, it } from "vitest";
import { createTestMessaging } from "../../testing/test-messaging.ts";

const { TRANSLATION_UNAVAILABLE, SPEECH_UNAVAILABLE } = ErrorCode;
const messaging = createTestMessaging("anna");

/**
 * Gives the translated texts, or the error code when the answer has none, so that one expectation
 * covers either outcome.
 */
function translate(Target: string, ...SourceText: string[]) {
  const request = { SourceText, Target, Source: "auto" };
  const { answer } = messaging.ask("anna", "im_open_translate.ws_batch_trans_text", request);
  return answer.TargetText ?? answer.CmdErrorCode.ErrorCode;
}

it("turns Traditional into Simplified Chinese and refuses what it can't translate", () => {
  expect(translate("zh", "漢語轉換！", "頭髮 👍", "12:30")).toEqual([
    "汉语转换！",
    "头发 👍",
    "12:30",
  ]);
  // A text without letters passes unchanged into any language.
  expect(translate("en", "12:30 👍")).toEqual(["12:30 👍"]);
  expect(translate("en", "漢語")).toBe(TRANSLATION_UNAVAILABLE);
  // One text that can't be translated refuses the whole list, including those that could be.
  expect(translate("zh", "漢語", "Good morning")).toBe(TRANSLATION_UNAVAILABLE);
  // Hiragana are letters but not Han characters, so this isn't taken for Chinese.
  expect(translate("zh", "おはよう")).toBe(TRANSLATION_UNAVAILABLE);
});

it("says that it understands no speech", () => {
  const request = {
    BytesUrl: "http://files/voice.m4a",
    BytesEngServiceType: "16k_zh",
    BytesVoiceFormat: "m4a",
  };
  const { answer } = messaging.ask("anna", "im_open_speech.ws_sentence_recognition", request);
  expect(answer.CmdErrorCode.ErrorCode).toBe(SPEECH_UNAVAILABLE);
});
