/*
 * These tests send a robot's streamed answer to Ben through the command interface and check what
 * his client is pushed and what the stored message holds. A stream is opened with begin,
 * lengthened with append and watched with follow, and each helper returns the answer together with
 * the pushes that the command caused. The StreamMsgID from the first answer ties the later calls
 * to the same stream.
 */
import { ElementType, ErrorCode, type StreamBody } from "#messaging/protocol";
import { beforeEach, expect, it } from "vitest";
import { createTestMessaging, type TestMessaging } from "../../testing/test-messaging.ts";

let messaging: TestMessaging;

// A new one for each test, because begin sends a fixed time and random number, and these would
// otherwise name the stream of an earlier test.
beforeEach(() => {
  messaging = createTestMessaging("robot", "ben", "carl");
});

/**
 * The fields in more are spread last, so a given EventType replaces "data".
 */
function chunk(
  Index: number,
  Markdown: string,
  more: { EventType?: number; IsLast?: boolean } = {},
) {
  return { EventType: "data", Index, Markdown, ...more };
}

/** The robot begins an answer to Ben. */
function begin(...Chunks: ReturnType<typeof chunk>[]) {
  return messaging.ask("robot", "stream_msg.send_c2c_stream_msg", {
    From_Account: "robot",
    To_Account: "ben",
    MsgSeq: 1,
    MsgRandom: 2,
    MsgClientTime: 1_700_000_000,
    MsgBody: [{ MsgType: ElementType.MSG_STREAM, MsgContent: { Chunks } }],
  });
}

function append(userId: string, StreamMsgID: string, ...Chunks: ReturnType<typeof chunk>[]) {
  const request = { From_Account: userId, To_Account: "ben", StreamMsgID, Chunks };
  return messaging.ask(userId, "StreamMsg.AppendStreamHttp", request);
}

/**
 * With AckIndex left at 0 the client claims to have nothing and is sent the stream from its first
 * piece.
 */
function follow(userId: string, StreamMsgID: string, AckIndex = 0) {
  const request = { From_Account: "robot", To_Account: "ben", StreamMsgID, AckIndex };
  return messaging.ask(userId, "StreamMsg.GetStreamHttp", request);
}

function textsOf({ pushes }: { pushes: { item: unknown }[] }): (string | undefined)[][] {
  return pushes.map(({ item }) => (item as StreamBody).Chunks.map(({ Markdown }) => Markdown));
}

/**
 * Reads the message as Ben, so it shows what the receiver's history holds and not what the robot
 * sent.
 */
function storedContent(): unknown {
  const page = { Peer_Account: "robot", MaxCnt: 10, LastMsgTime: 0, MsgKey: "" };
  const { MsgList } = messaging.ask("ben", "openim.getroammsg", page).answer;
  return MsgList[0].MsgBody[0].MsgContent;
}

it("tells the reader's client each new piece, from its last confirmation on", () => {
  const { answer, pushes } = begin(chunk(1, "Hel"));
  const { StreamMsgID } = answer;
  expect(pushes).toMatchObject([
    { to: "ben", item: { C2cMsgArray: [{ MsgBody: [{ MsgContent: { StreamMsgID } }] }] } },
    { to: "robot" },
  ]);
  // The same time and random number lead to the same id, and the repeated piece 1 is ignored.
  expect(begin(chunk(1, "Hel")).answer.StreamMsgID).toBe(StreamMsgID);

  expect(textsOf(follow("ben", StreamMsgID))).toEqual([["Hel"]]);
  // Ben has confirmed nothing yet, so "Hel" comes again along with "lo". After he confirms 2, the
  // next push starts at piece 3.
  expect(textsOf(append("robot", StreamMsgID, chunk(2, "lo")))).toEqual([["Hel", "lo"]]);
  messaging.ask("ben", "StreamMsg.AckHttp", { StreamMsgID, AckIndex: 2 });
  expect(storedContent()).toEqual({ StreamMsgID });

  const end = append("robot", StreamMsgID, chunk(3, " Ben", { IsLast: true }));
  expect(textsOf(end)).toEqual([[" Ben"]]);
  expect(storedContent()).toEqual({ StreamMsgID, Markdown: "Hello Ben" });
  // The stream ended with piece 3, so an Index of 4 is refused.
  expect(append("robot", StreamMsgID, chunk(4, "!")).answer.ErrorCode).toBe(ErrorCode.NOT_ALLOWED);
});

it("forgets what the writer has taken back", () => {
  const { StreamMsgID } = begin(chunk(1, "Wrong")).answer;
  // Piece 2 takes back itself and all before it, which leaves piece 3 as the whole text.
  append("robot", StreamMsgID, chunk(2, "", { EventType: 1 }), chunk(3, "Right", { IsLast: true }));
  expect(storedContent()).toEqual({ StreamMsgID, Markdown: "Right" });
});

it("is written by its owner alone, and read by those who got the message", () => {
  const { StreamMsgID } = begin(chunk(1, "Secret")).answer;
  const refused = { answer: { ErrorCode: ErrorCode.MESSAGE_NOT_FOUND }, pushes: [] };
  expect(follow("carl", StreamMsgID)).toMatchObject(refused);
  expect(append("ben", StreamMsgID, chunk(2, "x"))).toMatchObject(refused);

  const Chunks = [chunk(1, "Draft")];
  const created = messaging.ask("robot", "StreamMsg.CreateStreamHttp", {
    From_Account: "robot",
    To_Account: "ben",
    Chunks,
  });
  // No message carries this stream yet, so it has no receiver and Ben is refused like a stranger.
  expect(follow("ben", created.answer.StreamMsgID)).toMatchObject(refused);
});

it("takes 4,000 pieces, and tells each reader only those that are new to him", () => {
  const { StreamMsgID } = begin(chunk(1, "x")).answer;
  // Piece 1 is there already, so the rounds start at 2, 1002, 2002 and 3002 and add 1000, 1000,
  // 1000 and 999 pieces, 4000 in all.
  for (let start = 2; start <= 4000; start += 1000) {
    const length = Math.min(1000, 4001 - start);
    append(
      "robot",
      StreamMsgID,
      ...Array.from({ length }, (_, index) => chunk(start + index, "x")),
    );
  }
  follow("ben", StreamMsgID, 3999);
  const refused = append("robot", StreamMsgID, chunk(4001, "y"));
  expect(refused.answer.ErrorCode).toBe(ErrorCode.MESSAGE_TOO_LONG);
  // Piece 4000 is a repetition and adds nothing, but Ben has confirmed only 3999 and is sent it
  // again. The call succeeds only if the refused piece 4001 was not kept, since the count is taken
  // over all stored pieces.
  const end = append("robot", StreamMsgID, chunk(4000, "x"));
  expect(textsOf(end)).toEqual([["x"]]);
});
