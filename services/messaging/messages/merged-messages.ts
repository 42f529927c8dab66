/*
 * Stores a list of messages as JSON under a random key and gives it back to whoever names that
 * key. The two commands share nothing but the table: saving answers with the key, and fetching
 * looks it up without asking which user calls.
 */
import { randomBytes } from "node:crypto";
import { isRecord } from "#common";
import { ErrorCode, type RelayItem } from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import { command, type Topic } from "../commands.ts";
import { Refusal } from "../../requests/refusal.ts";
import { type Check, isId, isListOf } from "../../requests/request-checks.ts";

/**
 * As 24 is a multiple of 3, base64url turns it into exactly 32 characters.
 */
const KEY_BYTES = 24;

/** What is in them is between the clients. */
const isRelayItem: Check<RelayItem> = (value): value is RelayItem & Record<string, unknown> =>
  isRecord(value);

/** Keeps the content of merged forwards that are too long for a message. Whoever got the key may read it. */
export class MergedMessages implements Topic {
  readonly commands = [
    command(
      "im_long_msg.save_relay_json_msg",
      { MsgList: isListOf(isRelayItem) },
      ({ MsgList }) => {
        // Since the key is the only thing that fetching checks, it has to come from a
        // cryptographic source and not from a counter.
        const key = randomBytes(KEY_BYTES).toString("base64url");
        this.insert.run(key, JSON.stringify(MsgList));
        return { JsonMsgKey: key, PbMsgKey: key };
      },
    ),
    command("im_long_msg.get_relay_json_msg", { JsonMsgKey: isId }, ({ JsonMsgKey }) => {
      const found = this.read.get(JsonMsgKey);
      if (!found) throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
      return { MsgList: JSON.parse(found.messages) as RelayItem[] };
    }),
  ];

  private readonly insert: Statement;
  private readonly read: Statement<{ messages: string }>;

  constructor(database: Database) {
    this.insert = database.prepare("INSERT INTO merged_messages (key, messages) VALUES (?, ?)");
    this.read = database.prepare("SELECT messages FROM merged_messages WHERE key = ?");
  }
}
