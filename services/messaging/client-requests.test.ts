/*
 * Checks that a read which shares a transaction with a failed write is done again, while the write
 * is answered with a fault. Requests go through `ask` into a real `ClientRequests`, and whatever
 * the connection is told lands in `answers`. `fillDisk` plays the disk error by rolling back the
 * transaction that both requests wait for.
 */
import { ErrorCode } from "#messaging/protocol";
import { beforeEach, expect, it, vi } from "vitest";
import { createTestMessaging, type TestMessaging } from "../testing/test-messaging.ts";
import { ClientRequests } from "./client-requests.ts";
import type { ClientConnection } from "./connection.ts";
import type { OutgoingFrame } from "./frame.ts";

let messaging: TestMessaging;
let answers: unknown[];
let ask: (command: string, body: object) => void;

beforeEach(() => {
  messaging = createTestMessaging("anna", "ben");
  messaging.say("anna", "ben", "Hello");
  answers = [];
  const connection = {
    isOpen: true,
    prepare: () => {},
    // Both ways out end in one list, so its order is the order of answering. Frames arrive encoded
    // and are parsed to compare like plain bodies.
    send: (frame: OutgoingFrame) => answers.push(JSON.parse(frame.asText()).body),
    answer: (_: unknown, body: object) => answers.push(body),
  } as unknown as ClientConnection;
  const client = { userId: "ben", clientId: "phone", platform: 1, expiresAt: 2 ** 40 };
  const { key: a2 } = messaging.logIns.create(client, connection);
  const requests = new ClientRequests(messaging.database, messaging, {
    presenceIntervalSeconds: 120,
    checkSignature: () => ({ state: "refused" }),
  });
  // Under a repeated sequence, an answer kept for the earlier request could come back.
  let sequence = 0;
  ask = (command, body) =>
    requests.handleRequest(connection, {
      command,
      sequence: ++sequence,
      head: { a2 },
      body,
      size: 100,
    });
});

/** The database gives up all that shares the transaction. */
function fillDisk(): void {
  const { database } = messaging;
  const write = () => {
    database.execute("ROLLBACK");
    throw new Error("database or disk is full");
  };
  expect(() => database.change(write)).toThrow("full");
}

it("answers whoever only reads while others find the disk full", async () => {
  // Hello has to be on disk first, or the rollback would take it along.
  await messaging.database.saved();
  const history = { Peer_Account: "anna", MaxCnt: 10, LastMsgTime: 0, MsgKey: "" };
  ask("openim.getroammsg", history);
  ask("openim.sendmsg", {
    To_Account: "anna",
    MsgSeq: 1,
    MsgRandom: 1,
    MsgClientTime: 1,
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "Lost" } }],
  });
  fillDisk();
  // The read is tried again only from `setImmediate`, so the write alone has its answer here.
  expect(answers).toEqual([{ ErrorCode: ErrorCode.SERVICE_FAULT }]);

  await vi.waitFor(() => expect(answers).toHaveLength(2));
  // `toMatchObject` compares list lengths too, so a single entry also shows that Lost is gone.
  expect(answers[1]).toMatchObject({
    ErrorCode: ErrorCode.OK,
    MsgList: [{ MsgBody: [{ MsgContent: { Text: "Hello" } }] }],
  });
});
