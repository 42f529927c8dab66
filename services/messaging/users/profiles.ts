/*
 * Keeps the profile of each user as rows of tag and value, and answers the commands that read and
 * write them. What users write goes through change, which checks and stores it, forgets the cached
 * brief and pushes the new values to the user's other log-ins and to the owners that the friend
 * lists name. briefOf serves the few values that messages need from a cache, so whatever changes a
 * name or picture has to drop the entry there. Writes belong in a change of the database, whose
 * rollback also empties the cache.
 */
import { readName } from "#common";
import {
  AllowType,
  CUSTOM_PROFILE_TAG_PREFIX,
  ErrorCode,
  MAX_ASKED_PROFILES,
  ProfileTag,
  type CommandRequest,
  type ProfilePush,
  type ProfileValue,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isId,
  isListOf,
  isRecordOf,
  isShortValue,
  type Check,
} from "../../requests/request-checks.ts";
import { blankValue, isAllowedValue } from "./profile-values.ts";
import type { FriendLists } from "../friends/friend-lists.ts";
import { ROBOT_ID_PREFIX } from "./robot-ids.ts";

const MAX_FIELDS = 100;
/** Of all fields together. Clients ask for many profiles at once. */
const MAX_PROFILE_LENGTH = 8 * 1024;

const KNOWN_TAGS: ReadonlySet<string> = new Set(Object.values(ProfileTag));

/** What every message says of its sender. */
export interface UserBrief {
  readonly userId: string;
  /** Fixed for ever; part of the identity of the user's messages. */
  readonly tinyId: string;
  readonly nick: string;
  readonly avatar: string;
}

/**
 * A tag outside the known ones has to carry the custom prefix, so clients can't make up fields
 * that look like standard ones.
 */
const isProfileTag: Check<string> = (value): value is string =>
  isId(value) && (KNOWN_TAGS.has(value) || value.startsWith(CUSTOM_PROFILE_TAG_PREFIX));

/** Owns the profiles of everybody who can get messages. */
export class Profiles implements Topic {
  /**
   * These are built before the constructor prepares the statements. That works because the
   * handlers look them up only when a command runs.
   */
  readonly commands = [
    command(
      "profile.portrait_get_all",
      { UserItem: isListOf(isRecordOf({ To_Account: isId }), MAX_ASKED_PROFILES) },
      ({ UserItem: users }) => ({
        UserProfileItem: users
          .map(({ To_Account }) => this.findUser(To_Account))
          .map((userId) => ({ To_Account: userId, ProfileItem: this.readFields.all(userId) }))
          .filter(({ ProfileItem }) => ProfileItem.length > 0),
      }),
    ),

    command(
      "profile.portrait_set",
      { ProfileItem: isListOf(isRecordOf({ tag: isProfileTag, value: isShortValue })) },
      (request, call) => this.change(request, call),
    ),
  ];

  private readonly readSimilarId: Statement<{ userId: string }>;
  private readonly briefs = new Map<string, UserBrief>();
  private readonly insertUser: Statement;
  private readonly setField: Statement;
  private readonly removeField: Statement;
  private readonly readFields: Statement<{ Tag: string; Value: ProfileValue }>;
  private readonly readBrief: Statement<{ tinyId: number; nick: string; avatar: string }>;

  constructor(
    database: Database,
    private readonly friendLists: FriendLists,
  ) {
    // NOCASE in SQLite folds just the letters A to Z, so other letters still have to match
    // exactly.
    this.readSimilarId = database.prepare(
      "SELECT user_id AS userId FROM users WHERE user_id = ? COLLATE NOCASE LIMIT 1",
    );
    this.insertUser = database.prepare("INSERT INTO users (user_id) VALUES (?)");
    this.setField = database.prepare(
      "INSERT OR REPLACE INTO profile_fields (user_id, tag, value) VALUES (?, ?, ?)",
    );
    this.removeField = database.prepare("DELETE FROM profile_fields WHERE user_id = ? AND tag = ?");
    this.readFields = database.prepare(
      "SELECT tag AS Tag, value AS Value FROM profile_fields WHERE user_id = ?",
    );
    // A missing field counts as "", as after clear, which removes the picture. A missing user
    // gives no row at all.
    this.readBrief = database.prepare(`
      SELECT tiny_id AS tinyId,
        coalesce((SELECT value FROM profile_fields f WHERE f.user_id = u.user_id AND tag = '${ProfileTag.NICK}'), '') AS nick,
        coalesce((SELECT value FROM profile_fields f WHERE f.user_id = u.user_id AND tag = '${ProfileTag.AVATAR}'), '') AS avatar
      FROM users u WHERE user_id = ?`);
    // A brief that was read during a change may hold values that are then undone.
    database.onRollback(() => this.briefs.clear());
  }

  /**
   * Makes a new user known to the messaging service, who is asked before others become friends unless said otherwise.
   * Call it within a change.
   */
  create(
    userId: string,
    nick: string,
    allowType: AllowType = AllowType.ALLOW_TYPE_NEED_CONFIRM,
  ): void {
    this.insertUser.run(userId);
    this.setField.run(userId, ProfileTag.NICK, nick);
    this.setField.run(userId, ProfileTag.AVATAR, "");
    this.setField.run(userId, ProfileTag.ALLOW_TYPE, allowType);
  }

  /** Answers nothing for an unknown user. */
  briefOf(userId: string): UserBrief | undefined {
    const known = this.briefs.get(userId);
    if (known) return known;

    const row = this.readBrief.get(userId);
    // Not remembered, so that a user created later is found at the next call.
    if (!row) return undefined;

    const brief = { userId, tinyId: String(row.tinyId), nick: row.nick, avatar: row.avatar };
    this.briefs.set(userId, brief);
    return brief;
  }

  /** Who wrote a message; the service itself has no profile. */
  senderOf(userId: string): UserBrief {
    return this.briefOf(userId) ?? { userId, tinyId: "0", nick: "", avatar: "" };
  }

  allowTypeOf(userId: string): ProfileValue | undefined {
    return this.readFields.all(userId).find(({ Tag }) => Tag === ProfileTag.ALLOW_TYPE)?.Value;
  }

  /** Leaves nothing but a name, for old chats. Call it within a change. */
  clear(call: Call): void {
    // Blank values are written and pushed first, so that other clients learn of them: a birthday
    // 19991231 goes out as 0, a signature as "". Only then are the rows removed; the other way
    // round, change would put them back.
    const fields = this.readFields
      .all(call.userId)
      .filter(({ Tag }) => Tag !== ProfileTag.NICK)
      .map(({ Tag, Value }) => ({ tag: Tag, value: blankValue(Tag, Value) }));
    this.change({ ProfileItem: fields }, call);
    for (const { tag } of fields) this.removeField.run(call.userId, tag);
  }

  /**
   * People type each other's IDs, and needn't know their capitals, as when they log in. What begins the IDs of robots
   * nobody types.
   */
  private findUser(typedId: string): string {
    if (this.briefOf(typedId)) return typedId;
    const similar =
      this.readSimilarId.get(typedId) ?? this.readSimilarId.get(ROBOT_ID_PREFIX + typedId);
    return similar?.userId ?? typedId;
  }

  private change(
    { ProfileItem: sent }: Pick<CommandRequest<"profile.portrait_set">, "ProfileItem">,
    call: Call,
  ): Record<never, never> {
    const { userId } = call;
    // All values are checked before the first is stored. The limit for a name applies to the text
    // as sent; what is stored and pushed is the result of readName.
    const fields = sent.map(({ tag, value }) => {
      if (!isAllowedValue(userId, tag, value)) throw new Refusal(ErrorCode.BAD_REQUEST);
      return { tag, value: tag === ProfileTag.NICK ? readName(value) : value };
    });
    for (const { tag, value } of fields) this.setField.run(userId, tag, value);
    // Counts what is stored, older fields included, so it has to follow the writes. When it
    // refuses, undoing them is left to the rollback of the surrounding change.
    this.refuseTooMuch(userId);
    this.briefs.delete(userId);

    const item: ProfilePush = {
      ProfileDataMod: [
        {
          Profile_Account: userId,
          PushType: 1,
          ProfileList: fields.map(({ tag, value }) => ({ Tag: tag, ValueBytes: value })),
        },
      ],
    };
    call.pushToOwnOthers(item);
    for (const ownerId of this.friendLists.ownersOf(userId)) call.push(ownerId, item);
    return {};
  }

  private refuseTooMuch(userId: string): void {
    const fields = this.readFields.all(userId);
    // Tag and value both count, numbers by their digits: 19991231 adds 8 to the length of its tag.
    // Exactly 8192 in all still passes.
    const length = fields.reduce((sum, { Tag, Value }) => sum + `${Tag}${Value}`.length, 0);
    if (fields.length > MAX_FIELDS || length > MAX_PROFILE_LENGTH) {
      throw new Refusal(ErrorCode.BAD_REQUEST);
    }
  }
}
