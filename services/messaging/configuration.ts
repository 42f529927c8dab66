import { crc32 } from "node:zlib";
import { MESSAGING_APP_ID } from "../settings.ts";
import { command, type Topic } from "./commands.ts";

const ASK_AGAIN_AFTER_SECONDS = 3600;

const SETTINGS = {
  // Otherwise clients would count none while they are open, and the list counts them all the same.
  support_unread_count_for_meeting: "1",
  // Into Simplified Chinese, from Traditional.
  translations: { zh: ["zh_tw"] },
  voice_to_text: "0",
  // Between two requests for what is new in a live group, in milliseconds: the service itself holds them for long enough.
  polling_interval: "0",
  polling_interval_plus: "0",
};

/** Answers the settings that the service gives its clients. */
export class Configuration implements Topic {
  readonly commands = [
    command("im_sdk_config_mgr.fetch_config", {}, () => {
      const settings = JSON.stringify(SETTINGS);
      return {
        int32_error_code: 0,
        str_error_message: "",
        str_json_config: settings,
        uint32_expired_time: ASK_AGAIN_AFTER_SECONDS,
        uint32_sdkappid: MESSAGING_APP_ID,
        // Other settings have another version.
        uint64_version: crc32(settings),
      };
    }),
  ];
}
