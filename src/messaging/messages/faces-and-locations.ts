import type { CreateMessageOptions } from "../chat-instance.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { FaceContent, LocationContent } from "../payloads.ts";
import { ElementType } from "../protocol/index.ts";
import type { ChatMessage, MessageOptions } from "./chat-message.ts";
import { FaceElement } from "./elements/face-element.ts";
import { LocationElement } from "./elements/location-element.ts";
import type { MessageElement } from "./elements/message-element.ts";
import { REQUIRED_RECORD, REQUIRED_TEXT } from "./parameter-rules.ts";

export function installFacesAndLocations(core: PluginCore): void {
  const { helper, message } = core;
  message.messageFactory.registerElementClass(ElementType.MSG_FACE, FaceElement);
  message.messageFactory.registerElementClass(ElementType.MSG_LOCATION, LocationElement);

  const context = new FacesAndLocations(core);
  helper.registerApi({ apiName: "createFaceMessage", context });
  helper.registerApi({ apiName: "createLocationMessage", context });
  helper.registerValidateConfig({
    auth: { createFaceMessage: true, createLocationMessage: true },
    params: {
      createLocationMessage: {
        to: REQUIRED_TEXT,
        conversationType: REQUIRED_TEXT,
        payload: { ...REQUIRED_RECORD, customValidator: checkLocation },
      },
    },
  });
}

export class FacesAndLocations {
  constructor(private readonly core: PluginCore) {}

  createFaceMessage(options?: undefined): null;
  createFaceMessage(options: CreateMessageOptions<FaceContent>): ChatMessage;
  createFaceMessage(options?: CreateMessageOptions<FaceContent>): ChatMessage | null {
    return options ? this.create(options, new FaceElement(options.payload ?? {})) : null;
  }

  createLocationMessage(options: CreateMessageOptions<LocationContent>): ChatMessage {
    return this.create(options, new LocationElement(options.payload));
  }

  private create(options: CreateMessageOptions<object>, element: MessageElement): ChatMessage {
    const from = this.core.common.getCurrentUserID();
    const message = this.core.message.messageFactory.createMessage({
      ...(options as MessageOptions),
      from,
    });
    message.setElement(element);
    return message;
  }
}

/** Answers true, or what is wrong. */
function checkLocation({ description, longitude, latitude }: Partial<LocationContent>) {
  if (typeof description !== "string") return "payload.description must be a string.";
  if (!isNumber(longitude)) return "payload.longitude must be a number.";
  return isNumber(latitude) || "payload.latitude must be a number.";
}

function isNumber(value: unknown): boolean {
  return typeof value === "number" && !Number.isNaN(value);
}
