/*
 * Drives streams through a logged-in test account and its simulated server. The receiving tests
 * let a message arrive, push chunks for it and compare the text, the modification events and the
 * acknowledged indexes. Others cover refused and unanswered requests, the return after a lost
 * connection, and sending. Every test starts with a new account and an empty list of modified
 * messages.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { TestAccount } from "../../testing/test-account.ts";
import { type ChatMessage, EVENT, MessageEnhancer, payloadOf, TYPES } from "../../index.ts";

const FETCH = "StreamMsg.GetStreamHttp";
const ACKNOWLEDGE = "StreamMsg.AckHttp";
const SEND = "stream_msg.send_group_stream_msg";

let ann: TestAccount;
/**
 * Gets one entry for each message in a modification event, so its length tells how often the text
 * was announced.
 */
const modified: ChatMessage[] = [];

beforeEach(async () => {
  ann = await TestAccount.logIn();
  ann.client.use(MessageEnhancer);
  // Defaults for every test. One that needs another answer to the fetch sets it before the message
  // arrives, since following sends the request at once.
  ann.server.answer(FETCH, {});
  ann.server.answer(ACKNOWLEDGE, undefined);
  modified.length = 0;
  ann.client.on(EVENT.MESSAGE_MODIFIED, ({ data }) => void modified.push(...data));
});

afterEach(() => ann.end());

/**
 * The details are spread last in `pushChunks`, so they replace the `EventType` of 0 given there.
 */
type Chunk = [index: number, text: string, details?: { EventType?: 1; IsLast?: true }];

/** A message comes whose text is still being written. */
async function receiveStream(): Promise<ChatMessage> {
  // There is no `Markdown` here. With it the message would count as finished and would not be
  // followed.
  const MsgContent = { StreamMsgID: "s1", CompatibleText: "…" };
  await ann.receive({ MsgBody: [{ MsgType: "KOVStreamElem", MsgContent }] });
  // The receiver is loaded on demand. Chunks pushed before its request is out could find no
  // followed message and be dropped.
  await ann.server.received(FETCH);
  const { data } = await ann.client.getMessageList({ conversationID: "C2Cbob" });
  return data.messageList.at(-1)!;
}

/**
 * Sends all given chunks as a single push, then lets the client deal with it before the next one
 * follows.
 */
async function pushChunks(...chunks: Chunk[]): Promise<void> {
  const Chunks = chunks.map(([Index, Markdown, details]) => ({
    EventType: 0,
    Index,
    Markdown,
    ...details,
  }));
  ann.server.push("StreamMsg.PushStreamHttp", { StreamID: "s1", Chunks, StopReason: 3 });
  await ann.settle();
}

function contentOf(message: ChatMessage) {
  return payloadOf(message, TYPES.MSG_STREAM)!;
}

/**
 * Title, pushes, expected content and acknowledged indexes. In the first case the second push is
 * sorted to 1, 2, 3; 1 is skipped as known, 2 and 3 are added, and 3 is acknowledged. In the last
 * one, chunk 2 empties the text and sets the index to 2, so 3 follows on it and "new" is all that
 * remains.
 */
const cases: [string, Chunk[][], { markdown: string; isStreamEnded: boolean }, number[]][] = [
  [
    "grows chunk by chunk until the last",
    [
      [[1, "a"]],
      [
        [3, "c", { IsLast: true }],
        [1, "a"],
        [2, "b"],
      ],
    ],
    { markdown: "abc", isStreamEnded: true },
    [1, 3],
  ],
  [
    "waits for a missing chunk",
    [
      [
        [1, "a"],
        [2, "b"],
        [4, "d"],
      ],
    ],
    { markdown: "ab", isStreamEnded: false },
    [2],
  ],
  [
    "ignores what does not follow",
    [
      [
        [2, "b"],
        [3, "c"],
      ],
    ],
    { markdown: "", isStreamEnded: false },
    [],
  ],
  [
    "begins anew when its sender takes all back",
    [
      [[1, "a"]],
      [
        [2, "", { EventType: 1 }],
        [3, "new"],
      ],
    ],
    { markdown: "new", isStreamEnded: false },
    [1, 3],
  ],
];

test.each(cases)("a text %s", async (_, pushes, content, acknowledged) => {
  const message = await receiveStream();
  for (const chunks of pushes) await pushChunks(...chunks);
  expect(contentOf(message)).toMatchObject(content);
  // Each push that is taken gives one event and one acknowledgement, so both lists have the same
  // length, and an ignored push adds to neither.
  expect(modified).toEqual(acknowledged.map(() => message));
  const confirmed = ann.server.requestsOf(ACKNOWLEDGE).map(({ body }) => body.AckIndex);
  expect(confirmed).toEqual(acknowledged);
});

test("a text that the service refuses says why", async () => {
  ann.server.answer(FETCH, { ErrorCode: 20026, ErrorInfo: "gone" });
  const message = await receiveStream();
  // The error reaches the content only after the answer has been handled, which can be later than
  // the return of `receiveStream`.
  await vi.waitFor(() => {
    expect(contentOf(message)).toMatchObject({ errorCode: 20026, errorMessage: "gone" });
  });
});

test("a text is asked for four times at most when no answer comes", async () => {
  ann.server.answer(FETCH, { ErrorCode: 2801, ErrorInfo: "NETWORK_TIMEOUT" });
  const message = await receiveStream();
  await vi.waitFor(() => expect(ann.server.requestsOf(FETCH)).toHaveLength(4));
  // Reaching four does not show that it stops there, so the count is checked again once everything
  // has settled.
  await ann.settle();
  expect(ann.server.requestsOf(FETCH)).toHaveLength(4);
  // Timeouts are only logged; the content keeps the 0 it began with.
  expect(contentOf(message).errorCode).toBe(0);
});

test("a text goes on where it was after an interruption", async () => {
  await receiveStream();
  await pushChunks([1, "a"]);
  ann.server.dropConnections();
  // The first request came with the message, the second comes after the reconnection. That may
  // take a while, hence the longer limits here and for the whole test.
  await vi.waitFor(() => expect(ann.server.requestsOf(FETCH)).toHaveLength(2), 10_000);
  // Chunk 1 was taken before the break, so the stream is asked for from there and not from 0.
  expect(ann.server.requestsOf(FETCH)[1].body).toMatchObject({ StreamMsgID: "s1", AckIndex: 1 });
}, 15_000);

test("a text is sent with its first chunks", async () => {
  ann.server.answer(SEND, { MsgTime: 5, MsgSeq: 8, StreamMsgID: "s2" });
  ann.server.answer("group_open_http_svc.get_group_self_member_info", {
    GroupInfo: [{ GroupId: "club", Type: "Public", ErrorCode: 0 }],
  });
  const send = (chunks: object[]) =>
    ann.client.callExperimentalAPI("sendStreamMessage", {
      to: "club",
      conversationType: TYPES.CONV_GROUP,
      payload: { chunks },
    });
  expect(await send([{ index: 1, markdown: "Hel" }])).toMatchObject({
    status: "success",
    payload: { streamMessageID: "s2" },
  });
  // The chunk was given without an `eventType`, which the element sends as "data".
  const Chunks = [{ EventType: "data", Index: 1, Markdown: "Hel" }];
  expect(ann.server.requestsOf(SEND)[0].body).toMatchObject({
    GroupId: "club",
    MsgBody: [{ MsgType: "KOVStreamElem", MsgContent: { Chunks } }],
  });
  // Refused by the element's own check before sending.
  await expect(send([])).rejects.toThrow("content is invalid");
});
