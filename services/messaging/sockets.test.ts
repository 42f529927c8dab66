/*
 * Speaks to a running service command by command over sockets and checks its answers, its pushes
 * and when it closes a socket. A test enters one or two new users and often hands a session key or
 * a client ID to a further socket, to play a client that comes back or a stranger. The service is
 * shared by the tests, so user names get a random ending. Clients made with `connect` are
 * collected and closed after each test.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createConnection } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import {
  AllowType,
  ErrorCode,
  FriendRelation,
  ProfileTag,
  PushCommand,
  UserStatus,
  type CommandName,
} from "#messaging/protocol";
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { TestClient } from "../testing/test-client.ts";
import { TestService } from "../testing/test-service.ts";

let service: TestService;
let clients: TestClient[] = [];

beforeAll(async () => {
  // An unusual value that the log-in test finds again as `HelloInterval`.
  service = await TestService.start({ HELLO_SECONDS: "7" });
});
afterEach(() => {
  for (const client of clients) client.close();
  clients = [];
});
afterAll(() => service.stop());

/**
 * With the ID of an earlier client the new socket counts as that client coming back.
 */
async function connect(clientId?: string, path?: string): Promise<TestClient> {
  const client = await TestClient.connect(service.port, clientId, path);
  clients.push(client);
  return client;
}

/** Somebody new with one logged-in client. */
async function enter(name: string) {
  // Many tests enter an "anna"; the random ending makes each of them a different user without
  // earlier messages or log-ins.
  const session = await service.register(`${name}-${randomUUID().slice(0, 8)}`);
  const client = await connect();
  const answer = await client.logIn({ userID: session.userID, userSig: session.userSig });
  return { userId: session.userID, session, client, answer };
}

function setCustomStatus(client: TestClient, text: string) {
  return client.ask("im_open_status.ws_set_custom_status", { CustomStatus: text });
}

function rename(client: TestClient, userId: string, nick: string) {
  const ProfileItem = [{ tag: "Tag_Profile_IM_Nick", value: nick }];
  return client.ask("profile.portrait_set", { From_Account: userId, ProfileItem });
}

describe("logging in", () => {
  it("answers heartbeats before, and what the client needs afterwards", async () => {
    const client = await connect();
    expect(await client.ask("heartbeat.alive", {})).toEqual({ ErrorCode: 0 });

    const { answer } = await enter("anna");
    expect(answer).toMatchObject({
      ErrorCode: 0,
      TinyId: expect.stringMatching(/^\d+$/),
      A2Key: expect.any(String),
      InstId: expect.any(Number),
      HelloInterval: 7,
    });
  });

  it("refuses foreign, altered and expired signatures with the codes that the client knows", async () => {
    const { session, userId } = await enter("anna");
    const { userId: otherId } = await enter("ben");
    const client = await connect();
    const logIn = async (userID: string, userSig: string) =>
      (await client.logIn({ userID, userSig })).ErrorCode;

    // Anna's signature is good but not for Ben's ID, and the next one has a letter too many. Both
    // get the same code, while an expired one gets its own.
    expect(await logIn(otherId, session.userSig)).toBe(ErrorCode.SIGNATURE_REFUSED);
    expect(await logIn(userId, `${session.userSig}x`)).toBe(ErrorCode.SIGNATURE_REFUSED);

    await service.post("/test/expire-signature", { userID: userId });
    expect(await logIn(userId, session.userSig)).toBe(ErrorCode.SIGNATURE_EXPIRED);
  });

  it("takes a session key on a new socket, before the log-in too, and after a restart", async () => {
    const { client, userId, answer } = await enter("anna");
    client.close();
    // Stopping and starting again shows that the session key does not live only in the memory of
    // the running service.
    await service.pause();
    await service.resume();

    const back = await connect(client.clientId);
    // Only the key and what belongs to it are copied. The status is set before any log-in on this
    // socket.
    Object.assign(back.identity, client.identity);
    expect((await setCustomStatus(back, "back")).ErrorCode).toBe(0);
    // The same `InstId` means that the service continues the old log-in instead of beginning
    // another. The status set just before comes back in base64.
    expect(await back.logIn(client)).toMatchObject({
      InstId: answer.InstId,
      CustomStatus: Buffer.from("back").toString("base64"),
    });
    expect(userId).toBeTruthy();
  });

  it("lets a logged-out key end harmlessly and an expired one ask for a new signature", async () => {
    const { client, userId } = await enter("anna");
    await service.post("/test/expire-signature", { userID: userId });
    expect((await setCustomStatus(client, "x")).ErrorCode).toBe(ErrorCode.SIGNATURE_EXPIRED);

    // The first round ends a log-in whose key has expired, the second one that has already ended.
    // Both succeed, so a client may repeat its log-out.
    for (let times = 0; times < 2; times++) {
      const out = await client.ask("im_open_status.wslogout", { wslogout_type: 0, isWebUniapp: 0 });
      expect(out.ErrorCode).toBe(0);
    }
    // The code is no longer the one for an expired signature, since the log-out has ended the
    // log-in itself.
    expect((await setCustomStatus(client, "x")).ErrorCode).toBe(ErrorCode.NOT_LOGGED_IN);
  });

  it("lasts when the machine's clock was far ahead while somebody wrote", async () => {
    const { client, userId } = await enter("anna");
    const { userId: otherId } = await enter("ben");
    // 8 days are 691,200,000 ms. Only `Date` is replaced, so timers and sockets go on as usual.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 8 * 24 * 60 * 60 * 1000 });
    const pair = { from: otherId, to: userId };
    expect((await service.post("/test/befriend", { userIDs: [otherId, userId] })).ok).toBe(true);
    expect((await service.post("/test/send-text", { ...pair, text: "from then" })).ok).toBe(true);
    vi.useRealTimers();

    // The clock is right again. What was written under the later date must not have cost Anna her
    // session.
    expect((await setCustomStatus(client, "still here")).ErrorCode).toBe(0);
  });

  it("knows who uploads by the signature, which takes the place of the session key there", async () => {
    const { client, userId, session } = await enter("anna");
    const { session: bens } = await enter("ben");
    const ask = async (asking: TestClient, { userID, userSig }: Record<string, string>) => {
      // Undefined fields drop out of the JSON, so the head names the user and the signature and no
      // session key.
      const head = { a2: undefined, tinyid: undefined, identifier: userID, usersig: userSig };
      // No such command exists. The code for an unknown one therefore proves that the signature
      // was accepted, without a real upload.
      const command = "im_bvs_msg.no_such_command" as CommandName;
      return (await asking.ask(command, {} as never, head)).ErrorCode;
    };
    expect(await ask(client, session)).toBe(ErrorCode.UNKNOWN_COMMAND);
    // Ben's signature beside Anna's ID is refused even on the socket where Anna is logged in.
    expect(await ask(client, { ...bens, userID: userId })).toBe(ErrorCode.SIGNATURE_REFUSED);
    // A good signature is not enough here: this client has not logged in before.
    expect(await ask(await connect(), session)).toBe(ErrorCode.NOT_LOGGED_IN);

    // Asked again after a lost connection, before the log-in.
    client.close();
    // The client ID is the one that logged in, which is enough on a new socket.
    expect(await ask(await connect(client.clientId), session)).toBe(ErrorCode.UNKNOWN_COMMAND);
  });

  it("does not take a client for present that left while it logged in", async () => {
    const { client } = await enter("anna");
    const session = await service.register(`ben-${randomUUID().slice(0, 8)}`);
    const leaving = await connect();
    // Not awaited, since the socket is closed at once and the answer may not come. The log-in is
    // then still under way when its client leaves.
    void leaving.logIn({ userID: session.userID, userSig: session.userSig });
    leaving.socket.close();
    await once(leaving.socket, "close");

    const { UserStatusList } = await client.ask("im_open_status.ws_get_user_status", {
      To_Account: [session.userID],
    });
    // An empty `Detail` means that no device of the user counts as present.
    expect(UserStatusList).toMatchObject([{ Detail: [] }]);
  });

  it("kicks every client of a user, those that are away as well", async () => {
    const { client, userId, session, answer } = await enter("anna");
    const away = await connect();
    await away.logIn({ userID: userId, userSig: session.userSig });
    // Closes the socket without a log-out, so the client is away but still logged in.
    away.socket.close();
    await once(away.socket, "close");

    await service.post("/test/kick", { userID: userId, type: 2 });
    await vi.waitFor(() => expect(client.packets).toHaveLength(1));
    // The push names the `InstId` of this very log-in, so the client can tell that it is meant.
    expect(client.packets[0]).toMatchObject({
      head: { servcmd: PushCommand.FORCED_OFFLINE },
      body: {
        EventArray: [
          { C2cNotifyMsgArray: [{ KickoutMsgNotify: { KickType: 2, Instid: answer.InstId } }] },
        ],
      },
    });
    // Nothing could be pushed to this client while it was away, so it learns of the kick from the
    // code of its next log-in. Type 2 gives this code, type 1 the one for another account.
    const back = await connect(away.clientId);
    expect((await back.logIn(away)).ErrorCode).toBe(ErrorCode.KICKED_BY_OTHER_DEVICE_LOG_IN);
  });

  it("ends the log-in that another of the same client displaces, and its socket", async () => {
    const { client, session } = await enter("anna");
    // Listens before the newer log-in begins, as the event could otherwise be over before anybody
    // waits for it.
    const displaced = once(client.socket, "close");
    const newer = await connect(client.clientId);
    await newer.logIn({ userID: session.userID, userSig: session.userSig });
    await displaced;

    // Uses the displaced key on an unrelated socket, which shows that the key itself has ended and
    // not just the old connection.
    const stranger = await connect();
    Object.assign(stranger.identity, client.identity);
    expect((await setCustomStatus(stranger, "x")).ErrorCode).toBe(ErrorCode.SIGNATURE_EXPIRED);

    // On the same socket the client just goes on.
    delete newer.identity.a2;
    await newer.logIn({ userID: session.userID, userSig: session.userSig });
    expect((await setCustomStatus(newer, "x")).ErrorCode).toBe(0);
  });

  it("leaves nobody in after a kick, however many logged in at one moment", async () => {
    const { userID, userSig } = await service.register(`anna-${randomUUID().slice(0, 8)}`);
    // 15 sockets are opened first, so that the log-ins can start together and overlap. One that
    // slipped past the kick would still get 0 below.
    const crowd = await Promise.all(Array.from({ length: 15 }, () => connect()));
    const answers = await Promise.all(crowd.map((client) => client.logIn({ userID, userSig })));
    expect(new Set(answers.map(({ ErrorCode: code }) => code))).toEqual(new Set([0]));

    await service.post("/test/kick", { userID, type: 1 });
    for (const client of crowd) {
      const { ErrorCode: code } = await setCustomStatus(client, "x");
      expect(code).toBe(ErrorCode.KICKED_BY_OTHER_ACCOUNT_LOG_IN);
    }
  });
});

describe("pushes", () => {
  it("keeps the newest for a client that is away and sends it right after the log-in", async () => {
    const { client, userId, session } = await enter("anna");
    const other = await connect();
    await other.logIn({ userID: userId, userSig: session.userSig });
    // The first push is received but not confirmed, so the service cannot count it as delivered.
    other.confirmsPushes = false;

    await rename(client, userId, "First");
    await other.pushed(1);
    other.close();
    // Done while the other client is away. The first thing it gets on its return has to be
    // "Second", not the outdated "First".
    await rename(client, userId, "Second");

    const back = await connect(other.clientId);
    await back.logIn(other);
    expect(JSON.stringify(await back.pushed(1))).toMatch("Second");

    // Confirmed now, so a third log-in brings nothing.
    await back.ask("heartbeat.alive", {});
    const again = await connect(other.clientId);
    // Tried again for a while, because the confirmation may still be on its way at the first
    // log-in. The items are emptied in each round so that an earlier round does not count.
    await vi.waitFor(async () => {
      again.items.length = 0;
      await again.logIn(other);
      // The answer to this request comes after what the log-in itself sends, so an empty list
      // afterwards means that nothing was kept.
      await again.ask("im_open_status.wshello", { isWebUniapp: 0 });
      expect(again.items).toEqual([]);
    }, 3000);
  });

  it("wants one confirmation for all messages that leave together", async () => {
    const anna = await enter("anna");
    const ben = await enter("ben");
    // The cookie marks the state before the messages and is used again at the end.
    const { Cookie } = await ben.client.ask("openim.getmsg", { Cookie: "", SyncFlag: 0 });
    let confirmationCount = 0;
    // Looks at the raw frames, since the wish for a confirmation belongs to the frame and not to a
    // single message.
    ben.client.socket.on("message", (bytes: Buffer) => {
      if (bytes.includes('"NeedAck":1')) confirmationCount++;
    });

    const numbers = Array.from({ length: 20 }, (_, index) => index);
    // The 20 requests leave without waiting for one another, so that their pushes can be gathered.
    // They must still arrive in the order 0 to 19.
    await Promise.all(
      numbers.map((number) =>
        anna.client.ask("openim.sendmsg", {
          From_Account: anna.userId,
          To_Account: ben.userId,
          MsgSeq: number,
          MsgRandom: number,
          MsgClientTime: 1,
          MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: `${number}` } }],
        }),
      ),
    );
    const items = (await ben.client.pushed(20)) as { C2cMsgArray: { MsgSeq: number }[] }[];
    expect(items.map(({ C2cMsgArray: [message] }) => message.MsgSeq)).toEqual(numbers);
    // 20 would mean that each message asked for a confirmation of its own.
    expect(confirmationCount).toBeLessThan(20);

    // Even from the old cookie nothing is left to fetch, as the messages were delivered and
    // confirmed.
    const missed = await ben.client.ask("openim.getmsg", { Cookie, SyncFlag: 0 });
    expect(missed.MsgList).toEqual([]);
  });

  it("tells subscribers who comes and goes, and what others write beside their name", async () => {
    const anna = await enter("anna");
    const ben = await enter("ben");
    // Subscribed before Ben does anything, so that both of his changes are pushed.
    await anna.client.ask("im_open_status.ws_status_subscribe", { To_Account: [ben.userId] });

    // Letters beyond ASCII show that the text is turned into UTF-8 before it is put into base64.
    await setCustomStatus(ben.client, "午休");
    await ben.client.ask("im_open_status.wslogout", { wslogout_type: 0, isWebUniapp: 0 });
    expect(await anna.client.pushed(2)).toMatchObject([
      {
        UserStatusList: [
          {
            To_Account: ben.userId,
            Status: UserStatus.USER_STATUS_ONLINE,
            CustomStatus: Buffer.from("午休").toString("base64"),
          },
        ],
      },
      { UserStatusList: [{ Status: UserStatus.USER_STATUS_UNLOGINED }] },
    ]);
  });
});

describe("bad input", () => {
  // Each row gets a socket of its own. The first four fail by what is in the frame, the last by
  // its size of 104,857,600 bytes.
  it.each([
    ["no JSON", "/binfo", Buffer.from("hello")],
    ["no head", "/binfo", Buffer.from("[]")],
    ["a head without a command", "/binfo", Buffer.from('{"head":{},"body":{}}')],
    ["text where binary is agreed", "/binfo", '{"head":{"servcmd":"a","seq":1},"body":{}}'],
    ["an endless frame", "/binfo", Buffer.alloc(100 * 1024 * 1024, "x")],
  ])("closes the socket for %s and harms nobody else", async (_case, path, frame) => {
    // Anna is connected meanwhile. Her command has to succeed after the stranger's socket is
    // closed, so the damage stays with one connection.
    const { client } = await enter("anna");
    const stranger = await connect(undefined, path);
    stranger.socket.send(frame);
    await once(stranger.socket, "close");
    expect((await setCustomStatus(client, "still here")).ErrorCode).toBe(0);
  });

  // Each head is laid over the usual one and spoils a single thing. `__proto__` is a key that a
  // plain object would seem to contain, yet it has to count as unknown.
  it.each([
    ["a wrong checksum", { cs: 1 }, ErrorCode.WRONG_CHECKSUM],
    ["a user ID beside the session key", { identifier: "ben" }, ErrorCode.BAD_REQUEST],
    ["an unknown session key", { a2: "__proto__" }, ErrorCode.SIGNATURE_EXPIRED],
    ["no session key", { a2: undefined }, ErrorCode.NOT_LOGGED_IN],
  ])("answers %s with an error", async (_case, head, code) => {
    const { client } = await enter("anna");
    const hello = client.ask("im_open_status.wshello", { isWebUniapp: 0 }, head);
    expect((await hello).ErrorCode).toBe(code);
  });

  it("reads large requests of those who show who they are, and of others only the head", async () => {
    const { client, userId } = await enter("anna");
    // 20,000 letters make the request too long for the ordinary way.
    const text = "x".repeat(20_000);
    const request = { Peer_Account: userId, MaxCnt: 1, LastMsgTime: 0, MsgKey: "", text };
    const [known, reporter, stranger] = [await connect(), await connect(), await connect()];
    // This client has not logged in on its socket; the session key alone shows who it is.
    Object.assign(known.identity, client.identity);
    expect(await known.ask("openim.getroammsg", request)).toMatchObject({ ErrorCode: 0 });

    // A report is answered without a key. The second round shows that the socket stays open after
    // the first.
    for (let count = 0; count < 2; count++) {
      const answer = await reporter.ask("imopenstat.kov_web_report_v2", { text } as never);
      expect(answer).toEqual({ ErrorCode: 0 });
    }

    // Listens before asking, because the service may close right after its answer.
    const closed = once(stranger.socket, "close");
    stranger.identity.a2 = "unknown";
    expect(await stranger.ask("openim.getroammsg", request)).toMatchObject({
      ErrorCode: ErrorCode.SIGNATURE_EXPIRED,
    });
    // `once` gives the arguments of the event, the first being the close code. 1008 stands for a
    // violated policy, so the socket is closed on purpose after the error has been answered.
    expect(await closed).toContain(1008);
  });

  it("outlives a stranger who asks for a socket elsewhere and hangs up", async () => {
    const socket = createConnection(service.port, "127.0.0.1");
    await once(socket, "connect");
    // `/x` is no messaging path, so the service answers with a 404 while the reset below is
    // already tearing the connection down. Failing to write to it must not end the process.
    socket.write("GET /x HTTP/1.1\r\nHost: x\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n\r\n");
    socket.resetAndDestroy();
    expect((await enter("anna")).answer.ErrorCode).toBe(0);
  });

  it("answers an unknown command at once and a business command with success", async () => {
    const { client } = await enter("anna");
    const ask = (command: string) => client.ask(command as CommandName, {} as never);
    expect((await ask("no.such")).ErrorCode).toBe(ErrorCode.UNKNOWN_COMMAND);
    // The part after the dot is made up: for this service name the answer is 0 whatever is asked.
    expect((await ask("live_engine_srv.anything")).ErrorCode).toBe(0);
  });

  it("repeats an answer instead of its effect", async () => {
    const anna = await enter("anna");
    const ben = await enter("ben");
    await anna.client.ask("im_open_status.ws_status_subscribe", { To_Account: [ben.userId] });
    // The fixed number makes the second request look like a repetition of the first, as after a
    // lost answer.
    const send = () =>
      ben.client.ask("im_open_status.ws_set_custom_status", { CustomStatus: "once" }, { seq: 5 });
    expect(await send()).toEqual(await send());

    // Gives a second push time to arrive. One item means that the status was changed once, two
    // that the repetition was carried out.
    await wait(50);
    expect(anna.client.items).toHaveLength(1);
  });

  it("fetches anew what a client asks for once more", async () => {
    const { client, userId } = await enter("anna");
    // The same number twice again, but for a command that only reads. An answer kept from the
    // first time would hide the status set in between.
    const fetchStatus = () =>
      client.ask("im_open_status.ws_get_user_status", { To_Account: [userId] }, { seq: 5 });
    const before = await fetchStatus();
    await client.ask("im_open_status.ws_set_custom_status", { CustomStatus: "new" });
    expect(await fetchStatus()).not.toEqual(before);
  });

  it("serves text frames where they are agreed", async () => {
    // The counterpart of `/binfo`, where a text frame closes the socket.
    const client = await connect(undefined, "/info");
    expect((await client.ask("heartbeat.alive", {})).ErrorCode).toBe(0);
  });
});

describe("test hooks", () => {
  it("make friends, also of somebody who wants to be asked, and write for them", async () => {
    const anna = await enter("anna");
    const ben = await enter("ben");
    // Ben now wants to be asked first, which an ordinary friend request would have to wait for.
    // The hook has to make both friends all the same.
    await ben.client.ask("profile.portrait_set", {
      From_Account: ben.userId,
      ProfileItem: [{ tag: ProfileTag.ALLOW_TYPE, value: AllowType.ALLOW_TYPE_NEED_CONFIRM }],
    });
    await service.post("/test/befriend", { userIDs: [anna.userId, ben.userId] });
    const friends = await anna.client.ask("sns.friend_check", {
      From_Account: anna.userId,
      To_Account: [ben.userId],
    });
    expect(friends.InfoItem).toMatchObject([{ Relation: FriendRelation.SNS_TYPE_BOTH_WAY }]);

    // Becoming friends may have caused pushes too. They are dropped so that the text is the first
    // item.
    anna.client.items.length = 0;
    await service.post("/test/send-text", { from: ben.userId, to: anna.userId, text: "Hi" });
    expect(await anna.client.pushed(1)).toMatchObject([
      { C2cMsgArray: [{ From_Account: ben.userId, MsgBody: [{ MsgContent: { Text: "Hi" } }] }] },
    ]);
  });

  it("refuse the next log-ins of a user", async () => {
    const { userId, session } = await enter("anna");
    // Refuses one log-in only: the first try gets the code, and the second succeeds on the same
    // socket with the same signature.
    await service.post("/test/refuse-login", { userID: userId, times: 1 });
    const client = await connect();
    const logIn = async () =>
      (await client.logIn({ userID: userId, userSig: session.userSig })).ErrorCode;
    expect(await logIn()).toBe(ErrorCode.LOG_IN_REFUSED);
    expect(await logIn()).toBe(0);
  });
});
