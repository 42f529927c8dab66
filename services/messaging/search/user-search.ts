/*
 * Answers a search for people by keyword, optionally narrowed by gender and birthday. A request
 * first updates the name index, then its keywords become match conditions for user_words, whose
 * rowid is the tiny_id of a user. The rows found are cut to a page, and profile fields are read
 * just for the people on that page.
 */
import {
  Gender,
  ProfileTag,
  type CommandRequest,
  type SearchUsersAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import { command, type Topic } from "../commands.ts";
import { isOneOf, isOptional, isWholeNumber } from "../../requests/request-checks.ts";
import { cutPage, findNames, KEYWORD_FIELDS, keywordsOf, MAX_FOUND } from "./name-search.ts";
import { NameIndex } from "./name-index.ts";

const FIELDS = {
  ...KEYWORD_FIELDS,
  UserBirthStart: isOptional(isWholeNumber),
  UserBirthEnd: isOptional(isWholeNumber),
  Gender: isOptional(isOneOf<string>(Gender.GENDER_FEMALE, Gender.GENDER_MALE)),
};
/**
 * Limited to the fields checked above, so search can't read one that has no check.
 */
type Request = Pick<CommandRequest<"user_search.query">, keyof typeof FIELDS>;

/** Of a row "u" of the users. */
const SEARCHED_TEXT = `u.user_id || ' ' || coalesce((SELECT value FROM profile_fields f
  WHERE f.user_id = u.user_id AND tag = '${ProfileTag.NICK}'), '')`;

/** Finds people by name or user ID. */
export class UserSearch implements Topic {
  readonly commands = [
    command("user_search.query", FIELDS, (request) => {
      // Comes before the search because readFound sees only what user_words holds by then.
      this.index.update();
      return this.search(request);
    }),
  ];

  private readonly index: NameIndex;
  private readonly readFound: Statement<{ id: number; userId: string; name: string }>;
  private readonly readProfile: Statement<{ Tag: string; StrValue: string }>;

  constructor(database: Database) {
    this.index = new NameIndex(database, {
      words: "user_words",
      changes: "unindexed_users",
      key: "tiny_id",
      table: "users u",
      text: SEARCHED_TEXT,
    });
    // Gives NULL for a user without the field. A comparison with NULL is not true, so whoever has
    // set no birthday drops out as soon as a limit on it is given.
    const field = (tag: string) =>
      `(SELECT value FROM profile_fields f WHERE f.user_id = u.user_id AND tag = '${tag}')`;
    // Of a cancelled account only the name is left, for old chats.
    this.readFound = database.prepare(
      `SELECT u.tiny_id AS id, u.user_id AS userId, ${SEARCHED_TEXT} AS name FROM user_words w JOIN users u ON u.tiny_id = w.rowid
       WHERE user_words MATCH ?1
         AND NOT EXISTS (SELECT 1 FROM accounts a WHERE a.user_id = u.user_id AND a.password_hash IS NULL)
         AND (?2 IS NULL OR ${field(ProfileTag.GENDER)} = ?2)
         AND (?3 IS NULL OR ${field(ProfileTag.BIRTHDAY)} >= ?3)
         AND (?4 IS NULL OR ${field(ProfileTag.BIRTHDAY)} <= ?4)
       ORDER BY w.rowid LIMIT ${MAX_FOUND}`,
    );
    this.readProfile = database.prepare(
      "SELECT tag AS Tag, CAST(value AS TEXT) AS StrValue FROM profile_fields WHERE user_id = ?",
    );
  }

  private search(request: Request): SearchUsersAnswer {
    // Null switches a limit off through "?n IS NULL OR". A UserBirthStart of 0 is not null and
    // still counts as a limit.
    const { Gender: gender = null, UserBirthStart = null, UserBirthEnd = null } = request;
    const found = findNames(keywordsOf(request), (condition) =>
      this.readFound.all(condition, gender, UserBirthStart, UserBirthEnd),
    );
    const { page, ...position } = cutPage(found, request);
    return {
      ...position,
      Users: page.map(({ userId }) => ({
        UserID: userId,
        ProfileItems: this.readProfile.all(userId),
      })),
    };
  }
}
