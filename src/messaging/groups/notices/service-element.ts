/*
 * Gives news about a group its common form as a message element: the content can be written for
 * the wire, but the check before sending refuses it. A separate function turns the service's group
 * record into the names that the application reads.
 */
import type {
  ElementCheck,
  MessageElement,
  WireElement,
} from "../../messages/elements/message-element.ts";
import type { GroupOfNotice } from "../../payloads.ts";
import type { GroupTipEntry } from "../../protocol/index.ts";

/** The group as an entry names it. */
export type GroupRecordOfNotice = Partial<GroupTipEntry["GroupInfo"]>;

const WRITTEN_BY_SERVICE: ElementCheck = {
  isValid: false,
  error: { message: "Only the service writes tips and notices of groups" },
};

/** News of a group among its messages, which people read and nobody sends. */
export abstract class ServiceElement<Content extends object> implements MessageElement<Content> {
  abstract readonly type: string;

  constructor(readonly content: Content) {}

  transformToServerFormat(): WireElement {
    return { MsgType: this.type, MsgContent: this.content };
  }

  validateBeforeSend(): ElementCheck {
    return WRITTEN_BY_SERVICE;
  }
}

/**
 * The default stands in for undefined only, and null would throw at the first field. Without a
 * record the answer is still an object, with its fields undefined.
 */
export function readGroupOfNotice(group: GroupRecordOfNotice = {}): GroupOfNotice {
  return {
    from: group.From_Account,
    to: group.To_Account,
    groupID: group.GroupId,
    groupName: group.GroupName,
  };
}
