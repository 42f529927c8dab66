/*
 * Stores how conversations may disturb their user, and one daily quiet time per user. The remind
 * type belongs to a conversation and goes through Conversations, while the quiet time sits in the
 * users table and is read and written by two prepared statements. Changes are pushed to the user's
 * other instances after they have been stored.
 */
import {
  MAX_MUTED_PEERS,
  PushEvent,
  RemindTypeNumber,
  type CommandRequest,
  type DoNotDisturb,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isFlag,
  isId,
  isListOf,
  isOneOf,
  isOptional,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import type { Conversations } from "./conversations.ts";

const DO_NOT_DISTURB_FIELDS = {
  StartTime: isWholeNumber,
  EndTime: isWholeNumber,
  IsRepeated: isFlag,
  Level: isWholeNumber,
};

/** Keeps which conversations may disturb their users, and when nothing may. */
export class RemindTypes implements Topic {
  readonly commands = [
    command(
      "openim.set_c2c_peer_mute_notifications",
      {
        Peer_Account: isListOf(isId, MAX_MUTED_PEERS),
        Mute_Notifications: isOptional(isOneOf(...Object.values(RemindTypeNumber))),
      },
      (request, call) => this.setForPeers(request, call),
    ),

    command(
      "openim.get_c2c_peer_mute_notifications",
      { Peer_Account: isListOf(isId) },
      ({ Peer_Account: peerIds }, { userId }) => ({
        MuteNotificationsList: peerIds.map((peerId) => ({
          Peer_Account: peerId,
          MuteNotifications:
            this.conversations.findWithPeer(userId, peerId)?.remindType ??
            RemindTypeNumber.MSG_REMIND_ACPT_AND_NOTE,
        })),
      }),
    ),

    command(
      "im_msg_db_logic.ws_set_do_not_disturb",
      DO_NOT_DISTURB_FIELDS,
      ({ StartTime, EndTime, IsRepeated, Level }, call) => {
        // The values are bound by place, so they must follow the question marks of
        // updateQuietTime, with the user last.
        this.updateQuietTime.run(StartTime, EndTime, IsRepeated, Level, call.userId);
        call.pushToOwnOthers({
          Event: PushEvent.DO_NOT_DISTURB,
          Level,
          StartTime,
          EndTime,
          IsRepeated,
        });
        return {};
      },
    ),

    command("im_msg_db_logic.ws_get_do_not_disturb", {}, (_request, { userId }) =>
      this.readQuietTime.get(userId)!,
    ),
  ];

  private readonly updateQuietTime: Statement;
  private readonly readQuietTime: Statement<DoNotDisturb>;

  constructor(
    database: Database,
    private readonly conversations: Conversations,
  ) {
    this.updateQuietTime = database.prepare(
      `UPDATE users SET quiet_start = ?, quiet_end = ?, quiet_repeats = ?, quiet_level = ? WHERE user_id = ?`,
    );
    // The aliases are the field names of the protocol, so a row can go out as the answer without
    // being rebuilt. Renaming one changes what clients receive.
    this.readQuietTime = database.prepare(
      `SELECT quiet_start AS StartTime, quiet_end AS EndTime, quiet_repeats AS IsRepeated, quiet_level AS Level
       FROM users WHERE user_id = ?`,
    );
  }

  private setForPeers(
    request: Pick<
      CommandRequest<"openim.set_c2c_peer_mute_notifications">,
      "Peer_Account" | "Mute_Notifications"
    >,
    call: Call,
  ) {
    // A request without a type mutes the peers, except for mentions. This differs from reading,
    // where a peer without a conversation is answered as MSG_REMIND_ACPT_AND_NOTE.
    const {
      Peer_Account: peerIds,
      Mute_Notifications: remindType = RemindTypeNumber.NOT_RECEIVE_OFFLINE_PUSH_EXCEPT_AT,
    } = request;
    const errors: { Peer_Account: string; ErrorCode: number }[] = [];
    const changed: string[] = [];
    for (const peerId of peerIds) {
      try {
        // The peer is noted as changed after the change went through, so a refusal puts him into
        // the errors and never into both lists. Reading uses findWithPeer instead, which may find
        // nothing.
        this.conversations.change(this.conversations.withPeer(call.userId, peerId), { remindType });
        changed.push(peerId);
      } catch (error) {
        // One refused peer doesn't keep the others from being set. Errors of any other kind go up.
        if (!(error instanceof Refusal)) throw error;
        errors.push({ Peer_Account: peerId, ErrorCode: error.code });
      }
    }

    // One push names all changed peers together, since they share the same type. If all were
    // refused, there is nothing to say.
    if (changed.length > 0) {
      call.pushToOwnOthers({
        C2cNotifyMsgArray: [
          { MuteNotificationsSync: { To_Account: changed, MuteNotifications: remindType } },
        ],
      });
    }
    // Lists failures alone: an empty list means that every peer was set.
    return { ErrorList: errors };
  }
}
