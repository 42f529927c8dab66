/*
 * Registers message functions under their API names while their code stays unloaded. Each loader
 * imports its module and builds the class with the same core, so installing costs little more than
 * the registrations. The rules for login and parameters are registered here at once, apart from
 * the classes, and are tied to them by the API name alone.
 */
import type { PluginCore } from "../core/plugin-services.ts";
import { REQUIRED_LIST, REQUIRED_RECORD, REQUIRED_TEXT } from "./parameter-rules.ts";

/** What can't be done without the service anyway. Each of these is loaded when somebody first asks for it. */
export function installLateTopics(core: PluginCore): void {
  const { helper } = core;
  helper.registerLateApi({
    apiNames: ["deleteMessage"],
    load: async () => new (await import("./deleting.ts")).MessageDeletion(core),
  });
  helper.registerLateApi({
    apiNames: ["revokeMessage"],
    load: async () => new (await import("./revoking.ts")).MessageRevocation(core),
  });
  // Both names share one loader, because one class serves both.
  helper.registerLateApi({
    apiNames: ["pinGroupMessage", "getPinnedGroupMessageList"],
    load: async () => new (await import("./pinned-messages.ts")).PinnedMessages(core),
  });
  helper.registerLateApi({
    apiNames: ["translateText"],
    load: async () => new (await import("./translating.ts")).TextTranslator(core),
  });
  helper.registerLateApi({
    apiNames: ["convertVoiceToText"],
    load: async () => new (await import("./voice-to-text.ts")).VoiceToTextConverter(core),
  });
  helper.registerExperimentalAPI("sendComboMessage", {
    // There is no loader here but a finished function: each call builds a new sender, so nothing
    // that a sender remembers lasts until the next call. The module itself is evaluated only once,
    // however often it is imported.
    sendComboMessage: async (combo: object) => {
      const { ComboMessageSender } = await import("./combo-messages.ts");
      return new ComboMessageSender(core).sendComboMessage(combo);
    },
  });

  helper.registerValidateConfig({
    auth: {
      deleteMessage: true,
      revokeMessage: true,
      pinGroupMessage: true,
      getPinnedGroupMessageList: true,
      translateText: true,
      convertVoiceToText: true,
    },
    params: {
      deleteMessage: [{ key: "messageList", ...REQUIRED_LIST }],
      revokeMessage: [{ key: "message", ...REQUIRED_RECORD }],
      pinGroupMessage: {
        groupID: REQUIRED_TEXT,
        message: REQUIRED_RECORD,
        isPinned: { required: true, rules: ["boolean"], allowEmpty: false },
      },
      getPinnedGroupMessageList: [{ key: "groupID", ...REQUIRED_TEXT }],
      translateText: {
        sourceTextList: REQUIRED_LIST,
        sourceLanguage: REQUIRED_TEXT,
        targetLanguage: REQUIRED_TEXT,
      },
    },
  });
}
