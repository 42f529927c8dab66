/*
 * Runs `CommandTable` on an in-memory database with two small commands: one inserts a row and
 * names a push per account, the other changes nothing. The cases cover the lookup of a name, the
 * checks before the handler, and what the handler leaves behind. Refusals and faults come back as
 * answers instead of being thrown, so the tests read codes from the outcome. Rows carry over only
 * between runs on the same table.
 */
import { ErrorCode } from "#messaging/protocol";
import { describe, expect, it, vi } from "vitest";
import { openDatabaseInMemory } from "../database/open.ts";
import { command, CommandTable } from "./commands.ts";
import { Refusal } from "../requests/refusal.ts";
import { isListOf, isText } from "../requests/request-checks.ts";

const alice = { userId: "alice", instanceId: 1 };

function createTable() {
  const database = openDatabaseInMemory();
  const insert = database.prepare("INSERT INTO accounts (user_id, created_at) VALUES (?, 1)");
  const table = new CommandTable(database, [
    {
      commands: [
        command("sns.friend_delete", { To_Account: isListOf(isText) }, ({ To_Account }, call) => {
          // Rows and pushes come before the refusal, so that a refused call has something to undo.
          for (const name of To_Account) {
            insert.run(name);
            call.push(name, { Event: 100, MsgContent: "gone" });
          }
          if (To_Account.includes("refused")) throw new Refusal(ErrorCode.NOT_ALLOWED);
          return { ResultItem: [] };
        }),
        command("group_open_http_svc.msg_read_report", {}, () => ({})),
      ],
    },
  ]);
  return { database, table };
}

describe("CommandTable", () => {
  it("answers, names the pushes, and undoes everything that a refused command did", () => {
    const { database, table } = createTable();

    const done = table.run("sns.friend_delete", { To_Account: ["bob"] }, alice);
    expect(done.answer).toEqual({ ErrorCode: 0, ActionStatus: "OK", ResultItem: [] });
    expect(done.pushes.map((push) => push.userId)).toEqual(["bob"]);

    const refused = table.run("sns.friend_delete", { To_Account: ["carol", "refused"] }, alice);
    expect(refused.answer.ErrorCode).toBe(ErrorCode.NOT_ALLOWED);
    expect(refused.pushes).toEqual([]);
    // `carol` was inserted before the refusal and rolled back with it; `bob` stays, since his
    // command had already succeeded.
    expect(database.prepare("SELECT user_id FROM accounts").all()).toEqual([{ user_id: "bob" }]);
  });

  it("counts an ID once that is named again and again", () => {
    const { table } = createTable();
    const { answer, pushes } = table.run(
      "sns.friend_delete",
      { To_Account: ["bob", "bob"] },
      alice,
    );
    // Had the handler seen `bob` twice, the second insert would have broken the unique user ID and
    // ended in a fault.
    expect(answer.ErrorCode).toBe(0);
    expect(pushes).toHaveLength(1);
  });

  it("finds group commands of communities under their other service name", () => {
    const { table } = createTable();
    // The name is split at the dot, and `msg_read_report` is then found under
    // `group_open_http_svc`.
    const { answer } = table.run("million_group_open_http_svc.msg_read_report", {}, alice);
    expect(answer.ErrorCode).toBe(0);
  });

  it.each([
    ["an unknown command", "no.such", {}, ErrorCode.UNKNOWN_COMMAND],
    ["an inherited name", "constructor", {}, ErrorCode.UNKNOWN_COMMAND],
    ["a body that is no record", "sns.friend_delete", ["x"], ErrorCode.BAD_REQUEST],
    ["half a character", "sns.friend_delete", { To_Account: ["\ud83d"] }, ErrorCode.BAD_REQUEST],
    ["a NUL in a text", "sns.friend_delete", { To_Account: ["bob\0"] }, ErrorCode.BAD_REQUEST],
    ["a missing field", "sns.friend_delete", {}, ErrorCode.BAD_REQUEST],
    ["a field of another type", "sns.friend_delete", { To_Account: "bob" }, ErrorCode.BAD_REQUEST],
    [
      "somebody else's name",
      "sns.friend_delete",
      { From_Account: "bob", To_Account: [] },
      ErrorCode.FOREIGN_ACCOUNT,
    ],
    [
      "somebody else's name in a list",
      "sns.friend_delete",
      { Add_Account: ["alice", "bob"], To_Account: [] },
      ErrorCode.FOREIGN_ACCOUNT,
    ],
  ])("refuses %s", (_case, name, body, code) => {
    // Fields that name who acts are checked before the declared ones. A list passes only if each
    // entry is the caller, so `alice` beside `bob` is still refused.
    expect(createTable().table.run(name, body, alice).answer.ErrorCode).toBe(code);
  });

  it("answers a fault without its details", () => {
    const logged = vi.spyOn(console, "error").mockImplementation(() => {});
    const { table } = createTable();
    // This run takes the ID, so the same insert fails in the next one with an error that is no
    // `Refusal`.
    table.run("sns.friend_delete", { To_Account: ["bob"] }, alice);
    const { answer } = table.run("sns.friend_delete", { To_Account: ["bob"] }, alice);

    expect(answer).toMatchObject({ ErrorCode: ErrorCode.SERVICE_FAULT });
    expect(answer.ErrorInfo).not.toContain("UNIQUE");
    // The details go to the log instead, and just once, as the first run succeeded.
    expect(logged).toHaveBeenCalledOnce();
  });
});
