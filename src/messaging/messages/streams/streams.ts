import { TYPES } from "../../core/constants/public-types.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { StreamElement } from "./stream-element.ts";
import { StreamMessageReceiver } from "./stream-receiver.ts";
import type { StreamMessageOptions } from "./stream-sender.ts";

export function installStreams(core: PluginCore): void {
  core.message.messageFactory.registerElementClass(TYPES.MSG_STREAM, StreamElement);
  new StreamMessageReceiver(core);
  core.helper.registerExperimentalAPI("sendStreamMessage", {
    sendStreamMessage: async (options: StreamMessageOptions) => {
      const { StreamMessageSender } = await import("./stream-sender.ts");
      return new StreamMessageSender(core).sendStreamMessage(options);
    },
  });
}
