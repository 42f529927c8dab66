import { readNumber, readText } from "#common";

import type { LocationContent } from "../../payloads.ts";
import { ElementType } from "../../protocol/index.ts";
import {
  type ElementCheck,
  type ElementFormat,
  getContentToSend,
  type MessageElement,
  VALID,
  type WireElement,
} from "./message-element.ts";

export class LocationElement implements MessageElement<Partial<LocationContent>> {
  static parseServerPushElement({ MsgContent }: WireElement): LocationElement {
    const { Desc, Longitude, Latitude } = (MsgContent ?? {}) as Record<
      "Desc" | "Longitude" | "Latitude",
      unknown
    >;
    return new LocationElement({
      description: readText(Desc),
      longitude: readNumber(Longitude),
      latitude: readNumber(Latitude),
    });
  }

  readonly content: Partial<LocationContent>;

  constructor({ description, longitude, latitude }: Partial<LocationContent>) {
    this.content = { description, longitude, latitude };
  }

  get type(): string {
    return ElementType.MSG_LOCATION;
  }

  transformToServerFormat(format?: ElementFormat): WireElement {
    const { description, longitude, latitude } = getContentToSend(this, format);
    return {
      MsgType: this.type,
      MsgContent: { Desc: description, Longitude: longitude, Latitude: latitude },
    };
  }

  /** The parameters of `createLocationMessage` are checked at the call. */
  validateBeforeSend(): ElementCheck {
    return VALID;
  }
}
