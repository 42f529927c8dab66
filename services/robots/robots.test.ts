/*
 * Runs a whole service and lets test users write to its guide robot, to check how it appears among
 * people and how its answers grow, stop and outlive a restart. Anna and Ben serve several tests,
 * which build on each other: the friendship made in the first is ended in the third. A message
 * taken from `received` goes on showing later changes, so the tests poll the same object until its
 * answer is finished. The last test has a user of its own and reads the stored answer from the
 * service instead.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import { TestClient } from "../testing/test-client.ts";
import { textElement } from "../testing/test-messaging.ts";
import { enterPerson, type ChatMessage, type Person } from "../testing/test-person.ts";
import { TestService } from "../testing/test-service.ts";

const GUIDE = "@RBT#guide";
const QUESTION = "How do I make a group?";

interface Answer {
  readonly chunks?: string;
  readonly isFinished?: number;
}

let service: TestService;
let anna: Person;
let ben: Person;

beforeAll(async () => {
  service = await TestService.start();
  anna = await enterPerson(service, "anna");
  ben = await enterPerson(service, "benjamin");
});

afterAll(async () => {
  // Not awaited: the restart has cut them off, and their log-out waits for the network.
  for (const { client } of [anna, ben]) void client.destroy();
  await service.stop();
});

function ask({ client }: Person, text: string) {
  return client.sendMessage(
    client.createTextMessage({ to: GUIDE, conversationType: "C2C", payload: { text } }),
  );
}

function say({ client }: Person, data: object) {
  return client.sendMessage(
    client.createCustomMessage({
      to: GUIDE,
      conversationType: "C2C",
      payload: { data: JSON.stringify(data), description: "", extension: "" },
    }),
  );
}

/**
 * Waits until the newest message is from the guide, then empties the list. A later call can't
 * return the same answer again, and what `received` holds afterwards came later.
 */
async function nextAnswer({ received }: Person): Promise<ChatMessage> {
  await vi.waitFor(() => expect(received.at(-1)?.from).toBe(GUIDE), 5000);
  return received.splice(0).at(-1)!;
}

function read(message: ChatMessage | undefined) {
  const { data } = (message?.payload ?? {}) as { data?: string };
  return JSON.parse(data ?? "{}") as Answer;
}

test("the guide is found by the end of its ID, is a friend at once, and joins no group", async () => {
  const { client } = anna;
  const { data } = await client.getUserProfile({ userIDList: ["Guide"] });
  expect(data).toMatchObject([{ userID: GUIDE, nick: "Zorvik Guide" }]);

  await client.addFriend({ to: GUIDE, source: "AddSource_Type_Web" });
  await vi.waitFor(async () => {
    expect((await client.getFriendList()).data).toMatchObject([{ userID: GUIDE }]);
  });
  // Nobody logs in as the guide: `Robots` keeps it online from the start of the service.
  const status = await client.getUserStatus({ userIDList: [GUIDE] });
  expect(status.data.successUserList).toMatchObject([{ statusType: 1 }]);

  const group = await client.createGroup({
    type: "Public",
    name: "Everybody",
    memberList: [{ userID: GUIDE }, { userID: ben.userID }],
  });
  const { groupID } = group.data.group;
  const members = await client.getGroupMemberList({ groupID });
  expect(members.data.memberList.map(({ userID }) => userID).toSorted()).toEqual(
    [anna.userID, ben.userID].toSorted(),
  );
});

test("an answer grows until it is complete, only for the one who asked", async () => {
  await ask(anna, "Good morning");
  await ask(anna, QUESTION);
  const answer = await nextAnswer(anna);
  expect(read(answer)).toMatchObject({ isFinished: 0 });

  // Somebody else can't stop it.
  const msgKey = [answer.sequence, answer.random, answer.time].join("_");
  // This is a valid stop with the right key. But robots look up an answer by robot and sender, and
  // Ben has none, so Anna's goes on to its end.
  await say(ben, { chatbotPlugin: 2, src: 22, msgKey });
  await vi.waitFor(() => expect(read(answer).isFinished).toBe(1), 10_000);
  expect(read(answer).chunks).toMatch(/^Open “Message”.*“Confirm”\.$/);
  expect(ben.received.filter(({ from }) => from === GUIDE)).toEqual([]);
  // `nextAnswer` emptied the list, so an answer grows by changes to one message and not by new
  // ones.
  expect(anna.received).toEqual([]);
});

test("an answer ends when it is stopped, and at the next question, also for former friends", async () => {
  // Undoes the friendship of the first test and blocks the guide as well. The questions below must
  // be answered all the same.
  await anna.client.deleteFriend({ userIDList: [GUIDE], type: "Delete_Type_Both" });
  await anna.client.addToBlacklist({ userIDList: [GUIDE] });
  await ask(anna, QUESTION);
  const first = await nextAnswer(anna);
  const msgKey = [first.sequence, first.random, first.time].join("_");
  await say(anna, { chatbotPlugin: 2, src: 22, msgKey });
  await vi.waitFor(() => expect(read(first).isFinished).toBe(1));
  // The full text ends with this word, as the test before shows. Without it, the answer was cut
  // short.
  expect(read(first).chunks).not.toContain("Confirm");

  await ask(anna, QUESTION);
  const second = await nextAnswer(anna);
  await ask(anna, QUESTION);
  await vi.waitFor(() => expect(read(second).isFinished).toBe(1));
  expect(read(second).chunks).not.toContain("Confirm");
});

test("what a restart cut off is completed", async () => {
  const session = (await service.register("carl")) as { userID: string; userSig: string };
  const before = await TestClient.connect(service.port);
  await before.logIn(session);
  await before.ask("openim.sendmsg", {
    From_Account: session.userID,
    To_Account: GUIDE,
    MsgSeq: 1,
    MsgRandom: 1,
    MsgClientTime: 1_700_000_000,
    MsgBody: [textElement(QUESTION)],
  });
  const readAnswer = async (client: TestClient) => {
    // Until the answer is stored, the newest message is the question, which holds no robot data.
    // It reads as an empty record, and the waiting goes on.
    const page = { Peer_Account: GUIDE, MaxCnt: 1, LastMsgTime: 0, MsgKey: "" };
    const { MsgList } = await client.ask("openim.getroammsg", page);
    const [{ MsgContent }] = MsgList[0].MsgBody;
    return JSON.parse((MsgContent as { Data?: string }).Data ?? "{}") as Answer;
  };
  await vi.waitFor(async () => expect((await readAnswer(before)).isFinished).toBe(0), 5000);
  before.close();
  // The pause has to come while pieces are still missing. At the new start `completeInterrupted`
  // takes the full text from the stored description, so the last word appears without another
  // question.
  await service.pause();
  await service.resume();

  const after = await TestClient.connect(service.port);
  await after.logIn(session);
  expect(await readAnswer(after)).toMatchObject({
    isFinished: 1,
    chunks: expect.stringContaining("Confirm"),
  });
  after.close();
});
