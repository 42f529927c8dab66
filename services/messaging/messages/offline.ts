import {
  ConversationKind,
  RemindTypeNumber,
  type C2cMessageRecord,
  type CommandRequest,
  type OfflineMessagesAnswer,
  type RevokedC2cMessagePush,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Caller } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversations } from "../conversations/conversations.ts";
import type { Deliveries } from "../deliveries.ts";
import type { Profiles } from "../users/profiles.ts";
import { firstPositionAt, type Positions } from "../positions.ts";
import { isFlag, isText } from "../../requests/request-checks.ts";
import type { Mentions } from "./mentions.ts";
import { asSeenBy, oneToOneRecord, revokedPush } from "./message-records.ts";
import { readPage } from "./message-pages.ts";
import { isVisibleTo, MESSAGE_COLUMNS, type StoredMessage } from "./stored-messages.ts";

const PAGE_SIZE = 200;

/** A page that is loaded anew while a call rings has to hear of it again, and of what its user has answered. */
const TOLD_AGAIN_SECONDS = 60;

/** "FROM-TO" while pages are fetched, with an "n" behind it at log-in, then the position reached. */
const COOKIE = /^(\d{1,16})(?:-(\d{1,16})(n?))?$/;

/** What one fetch of offline messages covers; its pages move `after` towards `upTo`. */
interface Span {
  readonly after: number;
  readonly upTo: number;
  /** At log-in: what has reached none of the user's instances, and everything of the last moments. */
  readonly isForNewLogIn: boolean;
}

/** Answers what a user missed. */
export class OfflineMessages implements Topic {
  readonly commands = [
    command("openim.getmsg", { Cookie: isText, SyncFlag: isFlag }, (request, call) =>
      this.answer(request, call),
    ),
  ];

  private readonly readPageEnd: Statement<{ position: number }>;
  private readonly readMessages: Statement<StoredMessage>;
  private readonly readRevoked: Statement<StoredMessage>;

  constructor(
    private readonly services: {
      readonly database: Database;
      readonly positions: Positions;
      readonly deliveries: Deliveries;
      readonly profiles: Profiles;
      readonly conversations: Conversations;
      readonly mentions: Mentions;
    },
  ) {
    const { database } = services;
    // Looks at no more of each chat than a page can hold: putting all that somebody missed in order takes long.
    this.readPageEnd = database.prepare(
      `SELECT m.position FROM conversations c JOIN messages m ON m.position IN (
         SELECT position FROM messages WHERE chat = c.chat AND position > ?2 AND position <= ?3
         ORDER BY position LIMIT ${PAGE_SIZE})
       WHERE c.user_id = ?1 AND c.kind = ${ConversationKind.C2C}
       ORDER BY m.position LIMIT 1 OFFSET ${PAGE_SIZE - 1}`,
    );
    const from = `FROM conversations c JOIN messages m ON m.chat = c.chat
      WHERE c.user_id = ?1 AND c.kind = ${ConversationKind.C2C} AND m.position > c.cleared_position
        AND ${isVisibleTo("?1")}`;
    this.readMessages = database.prepare(
      `SELECT ${MESSAGE_COLUMNS} ${from} AND m.position > ?2 AND m.position <= ?3
         AND iif(m.sender = ?1, m.position > ?4, c.remind_type <> ${RemindTypeNumber.MSG_REMIND_DISCARD})
       ORDER BY m.position LIMIT ${PAGE_SIZE + 1}`,
    );
    this.readRevoked = database.prepare(
      `SELECT ${MESSAGE_COLUMNS} ${from} AND m.revoked_position > ?2 AND m.revoked_position <= ?3
       ORDER BY m.revoked_position LIMIT ${PAGE_SIZE + 1}`,
    );
  }

  private answer(
    request: Pick<CommandRequest<"openim.getmsg">, "Cookie" | "SyncFlag">,
    call: Caller,
  ): OfflineMessagesAnswer {
    const { deliveries, mentions } = this.services;
    const { span, isFirstPage } = this.readPosition(request, call);
    const { after, upTo, isForNewLogIn } = span;

    const pageEnd = this.readPageEnd.get(call.userId, after, upTo)?.position ?? upTo;
    const revokedRows = this.readRevoked.iterate(call.userId, after, pageEnd);
    const revokedPage = readPage(revokedRows, PAGE_SIZE);
    const revokedUpTo = revokedPage.hasMore
      ? revokedPage.messages.at(-1)!.revokedPosition!
      : pageEnd;
    const ownAfter = isForNewLogIn ? this.toldAgainAfter() : after;
    const rows = this.readMessages.iterate(call.userId, after, revokedUpTo, ownAfter);
    const { messages: page, hasMore } = readPage(rows, PAGE_SIZE);
    const reached = hasMore ? page.at(-1)!.position : revokedUpTo;
    const revoked = revokedPage.messages.filter((message) => message.revokedPosition! <= reached);

    // Messages count as delivered once the client comes back with the cookie that it got with them.
    const isLastPage = reached === upTo && page.length === 0 && revoked.length === 0;
    if (isLastPage) deliveries.handleCaughtUp(call, upTo);
    return {
      SyncFlag: isLastPage ? 2 : 1,
      Cookie: isLastPage ? String(upTo) : `${reached}-${upTo}${isForNewLogIn ? "n" : ""}`,
      MsgList: [
        ...page.map((message) => this.recordOf(message, call.userId)),
        ...revoked.map((message) => ({
          EventArray: [revokedPush(message)] as [RevokedC2cMessagePush],
        })),
      ],
      ...(isFirstPage && {
        C2CPairUnreadCount: this.unreadCounts(call.userId, span),
        EventArray: mentions.openSince(call.userId, isForNewLogIn ? 0 : after),
      }),
    };
  }

  /**
   * Without a cookie of ours the client has just logged in. A client that begins anew with the cookie of a page was
   * interrupted there, and wants everything up to now.
   */
  private readPosition(
    { Cookie, SyncFlag }: Pick<CommandRequest<"openim.getmsg">, "Cookie" | "SyncFlag">,
    caller: Caller,
  ): { span: Span; isFirstPage: boolean } {
    const { positions, deliveries } = this.services;
    const [isOurs, after, upTo, newLogInMark] = COOKIE.exec(Cookie) ?? [];
    if (upTo && SyncFlag !== 0) {
      const span = { after: Number(after), upTo: Number(upTo), isForNewLogIn: newLogInMark !== "" };
      return { span, isFirstPage: false };
    }
    const span = {
      after: isOurs
        ? Math.max(Number(after), deliveries.confirmedPositionOf(caller))
        : Math.min(deliveries.positionOf(caller.userId), this.toldAgainAfter()),
      upTo: positions.newest(),
      isForNewLogIn: !isOurs,
    };
    return { span, isFirstPage: true };
  }

  private toldAgainAfter(): number {
    return firstPositionAt(this.services.positions.now() - TOLD_AGAIN_SECONDS) - 1;
  }

  private recordOf(message: StoredMessage, userId: string): C2cMessageRecord {
    return oneToOneRecord(
      asSeenBy(userId, message),
      this.services.profiles.senderOf(message.sender),
    );
  }

  /** After a lost connection also those that went down to 0 meanwhile. */
  private unreadCounts(userId: string, { after, isForNewLogIn }: Span) {
    const conversations = this.services.conversations.allWithPeers(userId);
    const counts = this.services.conversations.unreadCountsOf(conversations);
    return conversations.flatMap(({ target, changedPosition }, index) => {
      const hasChanged = !isForNewLogIn && changedPosition > after;
      const count = counts[index];
      return count > 0 || hasChanged ? [{ From_Account: target, UnreadCount: count }] : [];
    });
  }
}
