/*
 * Scripts the service's answers to the page command and checks, through the recorded requests, the
 * list events and the shown IDs, how the conversation list is fetched. The login inside
 * TestAccount.logIn already runs a sync of its own, so the paging tests log out, put their answers
 * in place and log in again. The last test gives the service a single entry and compares the
 * conversation that comes of it. All tests share one account variable, which each has to assign
 * before the hook ends it.
 */
import { afterEach, expect, test, vi } from "vitest";

import { listedGroup, listedPeer, TestAccount } from "../testing/test-account.ts";

const GET_PAGE = "recentcontact.page_get";

let ann: TestAccount;

afterEach(() => ann.end());

const positions = () =>
  ann.server.requestsOf(GET_PAGE).map(({ body }) => [body.TimeStamp, body.TopStartIndex]);

test("fetches page after page, and only news after a reconnection", async () => {
  ann = await TestAccount.logIn();
  await ann.client.logout();
  // Drops what the first login caused, so that the requests and list events counted below belong
  // to the second one.
  ann.server.requests.length = 0;
  ann.lists.length = 0;
  // The middle page has no entries and moves only TimeStamp, from 5 to 6, which is enough to go
  // on. The null in the last page has to be skipped without losing the group after it.
  const pages = [
    { CompleteFlag: 0, TimeStamp: 5, TopStartIndex: 1, SessionItem: [listedPeer()] },
    { CompleteFlag: 0, TimeStamp: 6, TopStartIndex: 1 },
    { CompleteFlag: 1, TimeStamp: 7, TopStartIndex: 2, SessionItem: [null, listedGroup()] },
  ];
  ann.server.answer(GET_PAGE, () => pages.shift() ?? { CompleteFlag: 1 });
  await ann.logIn();
  expect(positions()).toEqual([
    [0, 0],
    [5, 1],
    [6, 1],
  ]);
  // The sync sets its flag before it announces a page, so the third event already says true.
  expect(ann.lists.map(({ isSyncCompleted }) => isSyncCompleted)).toEqual([false, false, true]);
  expect(await ann.shownIDs()).toEqual(["C2Cbob", "GROUPclub"]);

  ann.server.dropConnections();
  await ann.server.received(GET_PAGE, 4);
  // A reconnection keeps the position that the last page left, 7 and 2, where a login would start
  // from zero again.
  expect(positions()[3]).toEqual([7, 2]);
});

test("a failed page keeps what came before, and one that leads nowhere is the last", async () => {
  ann = await TestAccount.logIn();
  await ann.client.logout();
  const pages: Record<string, unknown>[] = [
    { TimeStamp: 5, SessionItem: [listedPeer()] },
    { ErrorCode: 50, ErrorInfo: "not now" },
  ];
  ann.server.answer(GET_PAGE, () => pages.shift() ?? { TimeStamp: 5 });
  await ann.client.login({ userID: "ann", userSig: "signature" });
  await vi.waitFor(() => expect(pages).toEqual([]));
  // An empty script only shows that the failing answer was handed out; the client still has to
  // deal with it.
  await ann.settle();
  expect((await ann.client.getConversationList()).data).toMatchObject({
    isSyncCompleted: false,
    conversationList: [{ conversationID: "C2Cbob" }],
  });

  // The new sync asks from TimeStamp 5 and is answered with 5 again. The position hasn't moved, so
  // the sync counts as completed even without a CompleteFlag.
  ann.server.dropConnections();
  await vi.waitFor(async () =>
    expect((await ann.client.getConversationList()).data.isSyncCompleted).toBe(true),
  );
});

test("a page that comes after the logout is nobody's", async () => {
  ann = await TestAccount.logIn([listedPeer()]);
  await ann.client.logout();
  let answer: (page: Record<string, unknown>) => void = () => {};
  ann.server.answer(GET_PAGE, () => new Promise((resolve) => (answer = resolve)));
  await ann.client.login({ userID: "ann", userSig: "signature" });
  await vi.waitFor(() => expect(ann.server.requestsOf(GET_PAGE)).toHaveLength(2));
  await ann.client.logout();
  // The logout has cancelled the sync that waits for this page, so bob must not turn up in the
  // list of the next user.
  answer({ CompleteFlag: 1, SessionItem: [listedPeer()] });

  ann.list([listedGroup()]);
  await ann.logIn("cem");
  expect(await ann.shownIDs()).toEqual(["GROUPclub"]);
});

// Undefined stands for an entry that yields no conversation. Ignored group messages are taken off
// the unread ones, but not below zero: 9 - 2 = 7, while 5 - 7 gives 0. A peer's read time equal to
// the last message's, 100, counts as read, and 99 doesn't. Flag 8 marks a revoked message one to
// one, flag 2 does so in a group.
test.each([
  [listedPeer({ To_Account: "@OXR#NOT_FOUND" }), undefined],
  [listedPeer({ Type: 3 }), undefined],
  [
    listedPeer({ StandardMark: "101", CustomMark: "x", C2cRemark: "Bobby", TopFlags: 1 }),
    { markList: [1, 4], customData: "x", remark: "Bobby", isPinned: true },
  ],
  [listedPeer({ MsgRecvOption: 2 }), { messageRemindType: "ReceiveSilently" }],
  [listedPeer({ MsgRecvOption: 9 }), { messageRemindType: "" }],
  [listedPeer(), { lastMessage: { messageForShow: "hello", lastTime: 100, isRevoked: false } }],
  [listedPeer({ LastMsg: undefined }), { lastMessage: { type: "", payload: null } }],
  [listedPeer({ LastMsgFlags: 8 }), { lastMessage: { isRevoked: true } }],
  [listedPeer({ LastMsgFlags: 2 }), { lastMessage: { isRevoked: false } }],
  [
    listedPeer({ LastC2cMsgFrom_Account: "ann", C2cPeerReadTime: 100 }),
    { lastMessage: { isPeerRead: true }, peerReadTime: 100 },
  ],
  [
    listedPeer({ LastC2cMsgFrom_Account: "ann", C2cPeerReadTime: 99 }),
    { lastMessage: { isPeerRead: false } },
  ],
  [listedGroup({ UnreadMsgCount: 9, GroupIgnoredUnreadSeqCount: 2 }), { unreadCount: 7 }],
  [listedGroup({ UnreadMsgCount: 5, GroupIgnoredUnreadSeqCount: 7 }), { unreadCount: 0 }],
  [listedGroup({ LastMsgFlags: 2 }), { lastMessage: { isRevoked: true } }],
  [
    listedGroup({ LastMsg: { Event: 4, GroupTips: [{ MsgBody: { OpType: 1 }, GroupInfo: {} }] } }),
    { lastMessage: { type: "KOVGroupTipElem", payload: { OpType: 1 } } },
  ],
  [
    listedGroup({ LastMsg: { Event: 4, MsgBody: [{ MsgType: "KOVTextElem", MsgContent: {} }] } }),
    { lastMessage: { type: "KOVGroupTipElem" } },
  ],
  [listedGroup(), { subType: "Public", groupProfile: { name: "The club", nextMessageSeq: 10 } }],
])("reads the entry %o", async (entry, expected) => {
  ann = await TestAccount.logIn([entry]);
  const { data } = await ann.client.getConversationList();
  // Arrays must agree in length too, so the empty one demands that no conversation was made.
  expect(data.conversationList).toMatchObject(expected ? [expected] : []);
});
