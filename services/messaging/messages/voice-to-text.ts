import { ErrorCode } from "#messaging/protocol";
import { command, type Topic } from "../commands.ts";
import { errorText } from "../../requests/error-texts.ts";

/** Says that nobody here understands speech: no engine that runs on one machine knows Chinese. */
export class VoiceToText implements Topic {
  readonly commands = [
    command("im_open_speech.ws_sentence_recognition", {}, () => {
      const code = ErrorCode.SPEECH_UNAVAILABLE;
      return { CmdErrorCode: { ErrorCode: code, ErrorInfo: errorText(code) } };
    }),
  ];
}
