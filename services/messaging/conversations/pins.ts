/*
 * Pins and unpins the named conversations and tells the user's other instances about each one.
 * Every name is changed first and pushed afterwards, in the order of the request. Refusals aren't
 * caught here, so one ends the loop and with it the command.
 */
import { ConvModifyPushType, PinOperationType } from "#messaging/protocol";
import { command, type Topic } from "../commands.ts";
import { isId, isListOf, isOneOf, isOptional, isRecordOf } from "../../requests/request-checks.ts";
import { isConversationKind, pushedConversation, type Conversations } from "./conversations.ts";

/** Keeps conversations on top of the list. */
export class ConversationPins implements Topic {
  readonly commands = [
    command(
      "recentcontact.top",
      {
        OperationType: isOneOf(PinOperationType.PIN, PinOperationType.UNPIN),
        RecentContactItem: isListOf(
          isRecordOf({
            Type: isConversationKind,
            To_Account: isOptional(isId),
            GroupId: isOptional(isId),
          }),
        ),
      },
      ({ OperationType, RecentContactItem: names }, call) => {
        // The check admits two operations, so whatever isn't a pin is an unpin.
        const isPin = OperationType === PinOperationType.PIN;
        for (const name of names) {
          const conversation = this.conversations.named(call.userId, name);
          // Deleted on another device at the same moment, the chat comes back, as it does there.
          this.conversations.change(
            conversation,
            isPin ? { isPinned: 1, removedPosition: 0 } : { isPinned: 0 },
          );
          // Goes out per conversation, with the name just as the client gave it. Unpinning leaves
          // removedPosition alone, so it doesn't bring a removed chat back.
          call.pushToOwnOthers({
            RecentContactMod: [
              {
                PushType: isPin ? ConvModifyPushType.CONV_PINED : ConvModifyPushType.CONV_UNPINED,
                RecentContactTopItem: { RecentContactList: [pushedConversation(name)] },
              },
            ],
          });
        }
        return {};
      },
    ),
  ];

  constructor(private readonly conversations: Conversations) {}
}
