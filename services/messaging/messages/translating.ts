import { ErrorCode, type TranslateAnswer } from "#messaging/protocol";
import { Converter } from "opencc-js/t2cn";
import { command, type Topic } from "../commands.ts";
import { errorText } from "../../requests/error-texts.ts";
import { isListOf, isShortText, isText } from "../../requests/request-checks.ts";

/** As clients name it. */
const CHINESE = "zh";

const MAX_TEXTS = 100;

const LETTER = /\p{L}/u;
const LETTER_OF_OTHER_SCRIPT = /(?!\p{Script=Han})\p{L}/u;

/**
 * Turns Traditional into Simplified Chinese. Nothing that runs on one machine translates more than that well enough, and
 * a text that comes back as it was must not pass for a translation.
 */
export class Translation implements Topic {
  readonly commands = [
    command(
      "im_open_translate.ws_batch_trans_text",
      { SourceText: isListOf(isText, MAX_TEXTS), Target: isShortText },
      ({ SourceText, Target }) => this.translate(SourceText, Target),
    ),
  ];

  private simplify: ((text: string) => string) | undefined;

  private translate(texts: readonly string[], target: string): TranslateAnswer {
    if (!texts.every((text) => canTranslate(text, target))) {
      const code = ErrorCode.TRANSLATION_UNAVAILABLE;
      return { CmdErrorCode: { ErrorCode: code, ErrorInfo: errorText(code) } };
    }
    // Its dictionaries take a moment to prepare, and many services never need them.
    this.simplify ??= Converter({ from: "t", to: "cn" });
    return { CmdErrorCode: { ErrorCode: ErrorCode.OK }, TargetText: texts.map(this.simplify) };
  }
}

/** Numbers, signs and emoji are the same in every language. */
function canTranslate(text: string, target: string): boolean {
  return !LETTER.test(text) || (target === CHINESE && !LETTER_OF_OTHER_SCRIPT.test(text));
}
