/*
 * Kills the service with work under way, starts it again, and compares what it kept with what it
 * had answered. Each test collects the answers in sets or a map while requests run side by side,
 * so that at the kill some are answered and others open. Answered work must be there afterwards,
 * while open work may have arrived or not. Each test has a service of its own and stops it in the
 * end, whatever fails.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "@playwright/test";

import { TestClient } from "../services/testing/test-client.ts";
import { register, type Session } from "./fixtures.ts";
import { LocalService } from "./service.ts";

/**
 * The kill comes after 400 of 1000 answers, with up to 50 requests open at that moment. The
 * distance between the two numbers leaves room for answers that still come in before the process
 * is gone.
 */
const MESSAGE_COUNT = 1000;
const MESSAGES_UNDER_WAY = 50;
const ANSWERED_BEFORE_KILL = 400;
const PAGE_SIZE = 20;

/**
 * 400 messages with 20 for each newcomer make 20 newcomers. The first number has to stay a
 * multiple of the last, as their quotient is the length of an array.
 */
const GROUP_MESSAGE_COUNT = 400;
const REVOKED_BEFORE_KILL = 100;
const MESSAGES_PER_NEWCOMER = 20;

const UPLOAD_COUNT = 40;
/**
 * Number 7 and a space, repeated 200,000 times, give 400,000 bytes; number 12 gives 600,000. The
 * size keeps uploads busy long enough for the kill to hit some of them.
 */
const UPLOAD_REPEATS = 200_000;

async function logIn(service: LocalService, session: Session): Promise<TestClient> {
  // The port is read from the service at each login, and a connection from before the kill isn't
  // used again for requests.
  const client = await TestClient.connect(Number(new URL(service.address).port));
  expect((await client.logIn(session)).ErrorCode).toBe(0);
  return client;
}

/**
 * Sequence, random number and text all follow from the number, and the time is fixed. Sending a
 * number again therefore repeats the same request, which the test on doubled messages depends on.
 */
function send(client: TestClient, from: string, to: string, number: number) {
  return client.ask("openim.sendmsg", {
    From_Account: from,
    To_Account: to,
    MsgSeq: number,
    MsgRandom: number,
    MsgClientTime: 1_700_000_000,
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: `number ${number}` } }],
  });
}

/**
 * Goes through the history in pages of 20, handing the key and time of one answer to the next
 * request until an answer is complete. The numbers are sorted because parallel sending leaves
 * their order open, and doubles are kept for the caller to notice.
 */
async function readHistory(client: TestClient, peer: string): Promise<number[]> {
  const numbers: number[] = [];
  let page = { MsgKey: "", LastMsgTime: 0, Complete: 0 };
  while (!page.Complete) {
    const { MsgKey, LastMsgTime } = page;
    const request = { Peer_Account: peer, MaxCnt: PAGE_SIZE, MsgKey, LastMsgTime };
    const answer = await client.ask("openim.getroammsg", request);
    numbers.push(...answer.MsgList.map(({ MsgSeq }) => MsgSeq));
    page = answer;
  }
  return numbers.sort((one, other) => one - other);
}

async function countFound(client: TestClient, peer: string): Promise<number> {
  // One hit is enough, since only the total is used. The keyword is the word that send() puts into
  // each text.
  const request = { Count: 1, PeerAccount: peer, KeywordList: ["number"] };
  return (await client.ask("message_search.query", request)).TotalCount;
}

test("a service that is killed has lost no message that it answered, and doubled none", async () => {
  const service = await LocalService.start();
  try {
    const writer = await register(service, "writer");
    const reader = await register(service, "reader");
    const client = await logIn(service, writer);

    const answered = new Set<number>();
    const numbers = Array.from({ length: MESSAGE_COUNT }, (_, index) => index + 1);
    // All senders draw from this one iterator, so no number is sent twice, however the answers
    // interleave.
    const unsent = numbers.values();
    await new Promise<void>((resolve) => {
      const sendNext = async () => {
        for (const number of unsent) {
          await send(client, writer.userID, reader.userID, number);
          // Noted only after the answer, so the set never claims more than the service has
          // confirmed.
          answered.add(number);
          if (answered.size === ANSWERED_BEFORE_KILL) resolve();
        }
      };
      for (let underWay = 0; underWay < MESSAGES_UNDER_WAY; underWay++) void sendNext();
    });
    // A process can't catch SIGKILL, so the service gets no chance to write down what it still
    // holds in memory.
    await service.pause("SIGKILL");
    await service.resume();

    const back = await logIn(service, reader);
    const kept = await readHistory(back, writer.userID);
    // A set drops doubles, so the two lists differ in length as soon as a message is there twice.
    expect(kept).toEqual([...new Set(kept)]);
    // Looks in one direction only: a message may have been kept although its answer was lost in
    // the kill.
    expect([...answered].filter((number) => !kept.includes(number))).toEqual([]);
    // Had all been answered, the kill would have interrupted nothing and the test would prove
    // nothing.
    expect(answered.size).toBeLessThan(MESSAGE_COUNT);

    // The writer doesn't know which of the others arrived and sends them all again.
    const again = await logIn(service, writer);
    const unanswered = numbers.filter((number) => !answered.has(number));
    await Promise.all(
      unanswered.map((number) => send(again, writer.userID, reader.userID, number)),
    );
    expect(await readHistory(back, writer.userID)).toEqual(numbers);
    // Asked repeatedly, which lets the search catch up with the history after the last message.
    await expect.poll(() => countFound(back, writer.userID)).toBe(MESSAGE_COUNT);
    for (const open of [client, back, again]) open.close();
  } finally {
    await service.stop();
  }
});

test("a service that is killed keeps what it answered in a group: messages, recalls and members", async () => {
  const service = await LocalService.start();
  try {
    const owner = await register(service, "owner");
    const client = await logIn(service, owner);
    const newcomers = await Promise.all(
      Array.from({ length: GROUP_MESSAGE_COUNT / MESSAGES_PER_NEWCOMER }, (_, index) =>
        register(service, `newcomer${index}`),
      ),
    );
    const { GroupId } = await client.ask("group_open_http_svc.create_group", {
      Name: "Team",
      Type: "Public",
    });

    const sent = new Set<number>();
    const revoked = new Set<number>();
    const members = new Set<string>();
    const writeAndRevoke = async (number: number) => {
      const { MsgSeq } = await client.ask("group_open_http_svc.send_group_msg", {
        From_Account: owner.userID,
        GroupId,
        Random: number,
        ClientSeq: number,
        MsgClientTime: 1_700_000_000,
        MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: String(number) } }],
      });
      // Noted between the two requests, so a message whose recall was still open at the kill
      // counts as sent but not as revoked.
      sent.add(MsgSeq);
      const MsgSeqList = [{ MsgSeq }];
      await client.ask("group_open_http_svc.group_msg_recall", { GroupId, MsgSeqList });
      revoked.add(MsgSeq);
    };
    const add = async ({ userID }: Session) => {
      const MemberList = [{ Member_Account: userID }];
      await client.ask("group_open_http_svc.add_group_member", { GroupId, MemberList });
      members.add(userID);
    };

    const numbers = Array.from({ length: GROUP_MESSAGE_COUNT }, (_, index) => index).values();
    await new Promise<void>((resolve) => {
      const goOn = async () => {
        for (const number of numbers) {
          // Numbers 0, 20, 40 and so on bring a newcomer before their message: 40 divided by 20
          // gives the newcomer at index 2. Joins thereby run alongside messages and recalls of the
          // other loops.
          if (number % MESSAGES_PER_NEWCOMER === 0) {
            await add(newcomers[number / MESSAGES_PER_NEWCOMER]);
          }
          await writeAndRevoke(number);
          if (revoked.size >= REVOKED_BEFORE_KILL) resolve();
        }
      };
      for (let underWay = 0; underWay < MESSAGES_PER_NEWCOMER; underWay++) void goOn();
    });
    await service.pause("SIGKILL");
    expect(revoked.size).toBeLessThan(GROUP_MESSAGE_COUNT);
    await service.resume();

    const back = await logIn(service, owner);
    for (const MsgSeq of sent) {
      const request = { GroupId, ReqMsgNumber: 1, ReqMsgSeqList: [MsgSeq] };
      const { RspMsgList } = await back.ask("group_open_http_svc.group_msg_get", request);
      // The mark of a recall is demanded only where the recall was answered. For the others the
      // spread adds nothing, so they may be recalled or not but have to exist.
      expect(RspMsgList).toMatchObject([{ MsgSeq, ...(revoked.has(MsgSeq) && { IsPlaceMsg: 2 }) }]);
    }
    // One page is enough, as the owner and 20 newcomers stay far below 100. Members beyond the
    // answered ones are allowed, since a join may have been stored without its answer.
    const page = { GroupId, Limit: 100, Offset: 0 };
    const { MemberList = [] } = await back.ask("group_open_http_svc.get_group_member_info", page);
    const kept = MemberList.map(({ Member_Account }) => Member_Account);
    expect(kept).toEqual(expect.arrayContaining([...members]));
    for (const open of [client, back]) open.close();
  } finally {
    await service.stop();
  }
});

test("a service that is killed has lost no upload that it answered, and keeps no other", async () => {
  const service = await LocalService.start();
  try {
    const writer = await register(service, "writer");
    const client = await logIn(service, writer);
    const answered = new Map<string, string>();
    const upload = async (number: number) => {
      const content = `${number} `.repeat(UPLOAD_REPEATS);
      const { rpt_pre_sig: signatures } = await client.ask("im_bvs_msg.simple_sig", {
        uint32_upload_method: 0,
        str_user_id: writer.userID,
        rpt_upload_object: [
          { uint32_file_id: 1, uint32_file_type: 255, str_file_name: `${number}.txt` },
        ],
      });
      const address = service.addressOf(signatures[0].str_upload_url);
      const { ok } = await fetch(address, { method: "PUT", body: content });
      // A refused upload isn't noted, and one that the kill breaks off makes fetch reject before
      // this line.
      if (ok) answered.set(address, content);
    };

    const uploads = Array.from({ length: UPLOAD_COUNT }, (_, number) => upload(number));
    // Waits for the first upload to finish, so that the kill finds at least one done and many
    // under way.
    await Promise.race(uploads);
    await service.pause("SIGKILL");
    // The interrupted uploads reject, which must not end the test. After this the map no longer
    // changes and can be compared.
    await Promise.allSettled(uploads);
    expect(answered.size).toBeLessThan(UPLOAD_COUNT);
    await service.resume();

    for (const [address, content] of answered) {
      expect(await (await fetch(address)).text()).toBe(content);
    }
    // Whatever the kill cut short has to be cleared away by the time the service is back. A
    // missing folder fails as well, because readdir rejects then.
    expect(await readdir(join(service.dataFolder, "files/unfinished"))).toEqual([]);
    client.close();
  } finally {
    await service.stop();
  }
});
