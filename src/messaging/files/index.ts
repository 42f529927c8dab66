/*
 * Plugs the four kinds of file messages into the client. For each kind it registers the element
 * class under its wire type and the methods that create messages, together with the rules for
 * their parameters. It then adds a handler of `sendMessage` for messages of these types, which
 * shares one store of files with the methods that create them.
 */
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import { OPTIONAL_TEXT, REQUIRED_RECORD, REQUIRED_TEXT } from "../messages/parameter-rules.ts";
import { ElementType } from "../protocol/index.ts";
import { AudioElement } from "./audio/audio-element.ts";
import { AudioMessageModule } from "./audio/audio-messages.ts";
import { FileElement } from "./file/file-element.ts";
import { FileMessageModule } from "./file/file-messages.ts";
import { FilesToSend } from "./files-to-send.ts";
import { ImageElement } from "./image/image-element.ts";
import { ImageMessageModule } from "./image/image-messages.ts";
import { FileSending } from "./sending.ts";
import { VideoElement } from "./video/video-element.ts";
import { VideoMessageModule } from "./video/video-messages.ts";

/**
 * The four kinds share these rules. Of the payload they ask only that it is a record; its `file`
 * is left to the method that creates the message.
 */
const CREATION_RULES = {
  to: REQUIRED_TEXT,
  conversationType: REQUIRED_TEXT,
  payload: REQUIRED_RECORD,
  cloudCustomData: OPTIONAL_TEXT,
  priority: OPTIONAL_TEXT,
  customModerationConfigurationID: OPTIONAL_TEXT,
  onProgress: { required: false, rules: ["function"], allowEmpty: false },
};

/** Pictures, files, videos and voice messages. What uploads them is loaded with the first one that is sent. */
export const RichMediaMessage = {
  name: "RichMediaMessage",

  install(core: PluginCore): void {
    const { helper, message } = core;
    // Has to be the same object for creating and sending: files are kept by message inside it, and
    // a second one would not find them.
    const files = new FilesToSend(core);
    const kinds = [
      [ElementType.MSG_IMAGE, ImageElement, "Image", new ImageMessageModule(files)],
      [ElementType.MSG_FILE, FileElement, "File", new FileMessageModule(files)],
      [ElementType.MSG_VIDEO, VideoElement, "Video", new VideoMessageModule(files)],
      [ElementType.MSG_AUDIO, AudioElement, "Audio", new AudioMessageModule(files)],
    ] as const;
    for (const [type, elementClass, kind, context] of kinds) {
      // The names are put together from `kind`, so the modules' methods have to follow the
      // pattern: "Image" leads to `createImageMessage` and `createCustomUploadImageMessage`.
      // Renaming one there breaks the link here.
      const apiName = `create${kind}Message`;
      message.messageFactory.registerElementClass(type, elementClass);
      helper.registerApi({ apiName, context });
      // The experimental call has the same name as the plain one but leads to the method for files
      // already uploaded.
      helper.registerExperimentalAPI(apiName, context, `createCustomUpload${kind}Message`);
      helper.registerValidateConfig({
        auth: { [apiName]: true },
        params: { [apiName]: CREATION_RULES },
      });
    }

    const types: readonly string[] = kinds.map(([type]) => type);
    helper.registerApi({
      apiName: "sendMessage",
      context: new FileSending(core, files),
      // Claims a call by the type of its first argument; a text message, or a call without a
      // message, does not match.
      matcher: ([sent]) => types.includes((sent as ChatMessage | undefined)?.type ?? ""),
    });
  },
};
