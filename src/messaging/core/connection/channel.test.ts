/*
 * Runs a real ChatChannel against a scripted server over real sockets, while the clock that
 * timeouts, heartbeats and reconnection depend on stands still until a test moves it. Before each
 * test a fresh channel connects and gets one request answered, so the tests start from a working
 * connection. They then script answers, cut or refuse connections, advance the clock and check
 * what reached the server, how the promises ended and which states were announced. Network events
 * need real turns of the event loop, so waiting for them and advancing the clock alternate, and
 * their order matters.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ScriptedServer } from "../../testing/index.ts";
import { ChatCore } from "../client-hub.ts";
import type { ProtocolData, SendOptions } from "../packets/packet.ts";
import type { SSOLogModule } from "../report-log/report-log.ts";
import { generateProtocolData, getRequestId } from "../packets/packet-builder.ts";
import { setServiceSites } from "../packets/service-sites.ts";
import { ChatChannel } from "./channel.ts";

const server = await ScriptedServer.start();
const { notificationCenter } = ChatCore;
const PUSH = "StreamMsg.PushStreamHttp";

let channel: ChatChannel;
let lines: string[];
/**
 * Login requests ("reconnected") and states told to the application share one list, so their
 * relative order can be checked: after a loss, "reconnected" has to stand before "connected".
 */
let news: string[];

beforeEach(async () => {
  // `setImmediate` and `process.uptime` stay real, because `until` needs both while the clock is
  // stopped.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date", "performance"] });
  server.requests.length = 0;
  lines = [];
  news = [];
  const write = (...line: unknown[]) => void lines.push(line.join(" "));
  ChatCore.ssoLog = {
    debug: write,
    info: write,
    warn: write,
  } as Partial<SSOLogModule> as SSOLogModule;
  // Has to come before `init`, which picks the first address and opens the socket right away.
  setServiceSites({ addresses: { DEFAULT: server.address } });
  ChatCore.store.set("instance", { sdkAppId: 1600000001, instanceId: "i" });
  notificationCenter.subscribeInnerEvent("reconnected", () => news.push("reconnected"));
  notificationCenter.subscribeOuterEvent(
    "netStateChange",
    ({ data }: { data: { state: string } }) => news.push(data.state),
  );

  channel = new ChatChannel();
  channel.init();
  // The first connection leaves `news` empty: a channel starts out in the connected state, so
  // opening its first socket is no change to announce.
  await until(() => channel.getSocketAdapter()?.isConnected());
  // The answer to the first sign of life comes before this one.
  await send("test.ready");
});

afterEach(() => {
  vi.spyOn(console, "debug").mockImplementation(() => {});
  // Rejects whatever still waits, which is why tests that leave a request unanswered catch its
  // rejection themselves.
  channel.dispose();
  ChatCore.taskScheduler.dispose();
  server.refuseConnections(false);
  notificationCenter.rest();
  ChatCore.store.reset();
  vi.useRealTimers();
});

/**
 * Not async on purpose of its callers: `sendPacket` throws at once when a check refuses a request
 * or it is too long, and tests expect that as a throw, not as a rejection. The request ID is what
 * makes it return a promise.
 */
function send(servcmd: string, options: SendOptions = {}, data = {}): Promise<unknown> {
  const packet = generateProtocolData({ servcmd, data });
  return channel.sendPacket(packet, { requestId: getRequestId(packet.head), ...options });
}

/** Waits for what comes over the network, which does not follow the stopped clock. */
async function until(isReached: () => unknown): Promise<void> {
  // Measured in real seconds, so a missing event fails after two of them even though the faked
  // clock never moves.
  const start = process.uptime();
  while (!isReached()) {
    if (process.uptime() - start > 2) throw new Error("It does not happen");
    await new Promise((resolve) => setImmediate(resolve));
  }
}

/**
 * The tests that have the server push something call this first.
 */
async function logIn(): Promise<void> {
  await send("im_open_status.wslogin");
}

async function loseConnection(): Promise<void> {
  server.dropConnections();
  await until(() => news.includes("disconnected"));
}

test("gives each request its own answer, in whatever order they come", async () => {
  // Replaced once the server has received the first request. Awaiting the second answer before
  // calling it makes sure of that, since both requests travel over one connection in order.
  let answerFirst: (body: { name: string }) => void = () => {};
  server.answer("test.first", () => new Promise((resolve) => (answerFirst = resolve)));
  server.answer("test.second", { name: "second" });

  const first = send("test.first");
  await expect(send("test.second")).resolves.toMatchObject({ name: "second" });
  answerFirst({ name: "first" });
  await expect(first).resolves.toMatchObject({ name: "first" });
});

test.each([
  { body: { ErrorCode: 10010, ErrorInfo: "no" }, errorCode: 10010, errorInfo: "no" },
  {
    body: { int32_error_code: 70001, str_error_message: "late" },
    errorCode: 70001,
    errorInfo: "late",
  },
])("rejects with the code of the answer: $errorCode", async ({ body, errorCode, errorInfo }) => {
  const hear = vi.fn();
  // Listens for this one error code. The event carries the request's head as well, which the
  // rejection leaves out.
  notificationCenter.subscribeInnerEvent("error", errorCode, hear);
  server.answer("test.refused", body);

  await expect(send("test.refused")).rejects.toEqual({ errorCode, errorInfo });
  expect(hear).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ errorCode, requestHead: expect.anything() }),
  );

  // The same answer now counts as a result: the promise resolves with the whole body and no error
  // event is emitted, so the count stays at 1.
  await expect(send("test.refused", { shouldRejectOnError: false })).resolves.toMatchObject(body);
  expect(hear).toHaveBeenCalledTimes(1);
});

test("gives up after the time limit, and asks for connection information at most every 30 s", async () => {
  const ask = vi.fn(async (_url: string) => new Response(""));
  vi.stubGlobal("fetch", ask);
  server.answer("test.silent", undefined);
  const requestId = expect.stringMatching(/^\d+test\.silent$/);

  // Each pair is a pause in ms and the number of information requests expected so far. The second
  // round follows at once and adds none; the third comes more than 30 s after the first and adds
  // one.
  for (const [pause, asked] of [
    [0, 1],
    [0, 1],
    [30_000, 2],
  ]) {
    // Moves in steps of 9 s with an answered question after each, so that the 10 s of silence that
    // call for a heartbeat never build up. A pause of 30,000 takes four steps, 36 s in all.
    for (let waited = 0; waited < pause; waited += 9_000) {
      vi.advanceTimersByTime(9_000);
      await send("test.question");
    }
    const answer = send("test.silent", { timeout: 5_000 });
    const rejected = vi.fn();
    answer.catch(rejected);
    // Time limits are checked by a tick once a second, so a limit of 5,000 ms may take effect up
    // to a second late: nothing at 4,900, but surely by 6,000.
    vi.advanceTimersByTime(4_900);
    // Lets pending promise callbacks run; otherwise a rejection that came too early would go
    // unnoticed.
    await Promise.resolve();
    expect(rejected).not.toHaveBeenCalled();

    vi.advanceTimersByTime(1_100);
    await expect(answer).rejects.toEqual({
      errorCode: 2801,
      errorInfo: "NETWORK_TIMEOUT",
      data: { requestId },
    });
    expect(ask).toHaveBeenCalledTimes(asked);
  }
  expect(ask.mock.calls[0][0]).toMatch(
    /^http:\/\/ws\.localhost:\d+\/v3\/netcheck\/getconninfo\?sdkappid=1600000001&.*&reqtime=\d+$/,
  );
});

test("a lost connection comes back by itself: waiting requests go out again, in order, and a login is asked for", async () => {
  server.answer("test.message", undefined);
  const sentBefore = send("test.message", {}, { text: 1 });
  await server.received("test.message");
  server.refuseConnections(true);
  await until(() => news.includes("disconnected"));
  // Sent while there is no connection. It is kept as a waiting request and goes out after the
  // older one when a socket opens.
  const sentBetween = send("test.message", {}, { text: 2 });
  vi.advanceTimersByTime(500);

  server.refuseConnections(false);
  server.answer("test.message", ({ body }) => body);
  vi.advanceTimersByTime(5_000);
  await expect(sentBefore).resolves.toMatchObject({ text: 1 });
  await expect(sentBetween).resolves.toMatchObject({ text: 2 });
  const [first, again, last] = server.requestsOf("test.message");
  // The request is kept as finished text, so the repetition is identical, head included.
  expect(again.text).toBe(first.text);
  expect(last.body).toEqual({ text: 2 });
  expect(news).toEqual(["disconnected", "reconnected", "connected"]);
});

test("what was sent on a lost connection ends together, so that none is sent again alone", async () => {
  server.answer("test.message", undefined);
  const ended: string[] = [];
  const sendText = (text: string) =>
    void send("test.message", {}, { text }).catch(() => ended.push(text));
  sendText("one");
  vi.advanceTimersByTime(9_000);
  sendText("two");
  await server.received("test.message", 2);
  server.refuseConnections(true);
  await until(() => news.includes("disconnected"));
  // A loss starts the time of all waiting requests anew. By now "one" is 38 s old and "two" 29 s,
  // yet neither has ended; 2 s later both end in the same tick. Counted from their own sending,
  // "one" would end 9 s before "two".
  vi.advanceTimersByTime(29_000);
  await Promise.resolve();
  expect(ended).toEqual([]);
  vi.advanceTimersByTime(2_000);
  await until(() => ended.length > 0);
  expect(ended).toEqual(["one", "two"]);
});

test("asks for a login also when a request has opened the new socket", async () => {
  await loseConnection();
  // The clock has not moved since the loss, so it is this request, not the reconnection timer,
  // that brings the new socket. The login is still asked for, because the channel remembers the
  // loss until any socket opens.
  await send("test.report");
  expect(news).toEqual(["disconnected", "reconnected", "connected"]);
});

test("a frame that cannot be handed over is a reason to reconnect", async () => {
  // Fails just once, so the repetition on the next socket gets through.
  vi.spyOn(WebSocket.prototype, "send").mockImplementationOnce(() => {
    throw new Error("broken");
  });
  const answer = send("test.question");
  // The loss is announced before `send` returns. The request was recorded before its frame was
  // written, so it survives the failure and goes out again.
  expect(news).toEqual(["disconnected"]);

  vi.advanceTimersByTime(500);
  await answer;
  expect(news).toEqual(["disconnected", "reconnected", "connected"]);
});

test("asks for a sign of life after 10 s of silence, and replaces a connection that gives none", async () => {
  vi.advanceTimersByTime(9_000);
  await send("test.question");
  vi.advanceTimersByTime(9_000);
  // This one was sent on connecting. The answer at 9 s moved the next heartbeat to 19 s, and the
  // clock now stands at 18 s.
  expect(server.requestsOf("heartbeat.alive")).toHaveLength(1);

  server.answer("heartbeat.alive", undefined);
  vi.advanceTimersByTime(1_000);
  await server.received("heartbeat.alive", 2);
  // With nothing else waiting long, a heartbeat has 3 s to be answered; the fourth second leaves
  // room for the tick that notices.
  vi.advanceTimersByTime(4_000);
  await until(() => news.includes("disconnected"));

  server.answer("heartbeat.alive", {});
  vi.advanceTimersByTime(500);
  await until(() => news.includes("connected"));
  expect(news).toEqual(["disconnected", "reconnected", "connected"]);
});

test("gives an answer that was too long for one connection time on the next, and no other", async () => {
  const arrivals: (() => void)[] = [];
  const answerLate = () => new Promise<object>((resolve) => arrivals.push(() => resolve({})));
  for (const command of ["test.history", "test.message", "heartbeat.alive"]) {
    server.answer(command, answerLate as never);
  }
  // 11 s pass the 10 s of silence and bring a heartbeat; 4 s more pass its usual limit of 3 s.
  const passSilence = async () => {
    const count = server.requestsOf("heartbeat.alive").length;
    vi.advanceTimersByTime(11_000);
    await server.received("heartbeat.alive", count + 1);
    vi.advanceTimersByTime(4_000);
  };

  const history = send("test.history");
  const message = send("test.message");
  await passSilence();
  await until(() => news.includes("disconnected"));
  vi.advanceTimersByTime(500);
  await until(() => news.includes("connected"));
  // Three requests on each connection: history, message and heartbeat. The last three belong to
  // the second connection, where the waiting requests are repeated in order before the heartbeat.
  await until(() => arrivals.length === 6);
  const [historyArrives, ...othersArrive] = arrivals.slice(3);
  vi.advanceTimersByTime(29_000);
  historyArrives();
  await history;
  // The heartbeat and the message have now gone 58 s without an answer on this connection, and it
  // must still stand. The first connection was given up within 15 s.
  vi.advanceTimersByTime(29_000);
  for (const arrive of othersArrive) arrive();
  await message;
  // Emptied as it is checked, so that the next wait for "disconnected" cannot be met by the old
  // entry.
  expect(news.splice(0)).toEqual(["disconnected", "reconnected", "connected"]);

  await send("test.question");
  server.answer("heartbeat.alive", undefined);
  server.answer("test.silent", undefined);
  send("test.silent").catch(() => {});
  // Once the late answers have arrived, the extra patience is over: an unanswered heartbeat again
  // costs the connection within 4 s, although another request is waiting.
  await passSilence();
  await until(() => news.includes("disconnected"));
  server.answer("heartbeat.alive", {});
});

test("finds a second dead connection before what is written there fails, whatever waits longer", async () => {
  ChatCore.store.set("login", { a2Key: "key" });
  server.answer("heartbeat.alive", undefined);
  server.answer("test.silent", undefined);
  // Its limit of 90 s must not set how long a heartbeat may go unanswered.
  send("test.silent", { timeout: 90_000 }).catch(() => {});
  vi.advanceTimersByTime(11_000);
  await server.received("heartbeat.alive", 1);
  vi.advanceTimersByTime(4_000);
  await until(() => news.includes("disconnected"));
  vi.advanceTimersByTime(500);
  await until(() => news.includes("connected"));
  vi.advanceTimersByTime(15_000);
  server.answer("test.text", undefined);
  const text = send("test.text");
  // 35 s after the second connection opened, its loss must be noticed. `test.text` is then 20 s
  // old and still waiting, so it can be repeated on the third connection.
  vi.advanceTimersByTime(20_000);
  await until(() => news.filter((state) => state === "disconnected").length === 2);
  server.answer("test.text", {});
  server.answer("heartbeat.alive", {});
  vi.advanceTimersByTime(500);
  await text;
});

test("acknowledges a push that asks for it before anybody hears of it", async () => {
  const pushed: unknown[] = [];
  // The spy still sends. Each push records how many packets had gone out when it was heard, so a 1
  // for the second push proves that the acknowledgement went first.
  const sendPacket = vi.spyOn(channel, "sendPacket");
  notificationCenter.subscribeInnerEvent(
    "im_open_push.msg_push",
    ({ body }: ProtocolData<object>) =>
      pushed.push({ ...body, sent: sendPacket.mock.calls.length }),
  );
  await logIn();
  // Forgets the login and whatever was sent before it.
  sendPacket.mockClear();

  server.pushItem({ Event: 1 }, 0);
  server.pushItem({ Event: 2 }, 1);
  await until(() => pushed.length === 2);
  expect(pushed).toMatchObject([
    { NeedAck: 0, sent: 0 },
    { NeedAck: 1, EventArray: [{ Event: 2 }], sent: 1 },
  ]);
  const { body } = await server.received("openim.ws_msg_push_ack");
  expect(body).toEqual({ SessionData: (pushed[1] as { SessionData: string }).SessionData });
});

test("tells a push once that comes again because its acknowledgement was lost", async () => {
  const hear = vi.fn();
  notificationCenter.subscribeInnerEvent(PUSH, hear);
  await logIn();
  // The repeated "a" is acknowledged again, or the service would go on repeating it, but is not
  // handed on: three acknowledgements, two pushes heard.
  for (const SessionData of ["a", "a", "b"]) {
    server.push(PUSH, { NeedAck: 1, SessionData });
  }
  await server.received("openim.ws_msg_push_ack", 3);
  await until(() => hear.mock.calls.length === 2);
});

test("keeps the order of frames, though large ones come compressed", async () => {
  const sizes: number[] = [];
  notificationCenter.subscribeInnerEvent(PUSH, ({ body }) => sizes.push(body.StreamID.length));
  await logIn();
  // Small frames follow directly on large ones, where they could overtake if reading a compressed
  // frame took longer.
  const sent = [100_000, 1, 5_000, 2, 3];
  for (const size of sent) server.push(PUSH, { StreamID: "ä".repeat(size) });
  await until(() => sizes.length === sent.length);
  expect(sizes).toEqual(sent);
});

test("whoever has asked has a long answer before the next message is told, through however many functions", async () => {
  const heard: string[] = [];
  notificationCenter.subscribeInnerEvent(PUSH, () => heard.push("push"));
  await logIn();
  server.answer("test.question", () => {
    // Puts the push right behind the long answer, as close as the server can.
    setImmediate(() => server.push(PUSH, { StreamID: "" }));
    return { text: "ä".repeat(100_000) };
  });
  // Each level of async function delays the result by further promise callbacks. With 1,000 levels
  // the push is heard second only if all of them run before the next message is handed on.
  const ask = async (functionCount: number): Promise<unknown> =>
    await (functionCount === 0 ? send("test.question") : ask(functionCount - 1));
  await ask(1_000);
  heard.push("answer");
  await until(() => heard.length === 2);
  expect(heard).toEqual(["answer", "push"]);
});

test("drops frames that cannot be read, without a word of their content", async () => {
  const hear = vi.fn();
  notificationCenter.subscribeInnerEvent(PUSH, hear);
  await logIn();
  // `null` and `[]` are valid JSON without a head and are dropped without a log line, which leaves
  // three texts that cannot be read.
  for (const text of ["secret", '{"head":{"a2":"secret"', "null", "[]", "COMPsecret"]) {
    server.pushText(text);
  }
  // A readable push at the end shows that the connection survived and that the frames before it
  // have been dealt with.
  server.push(PUSH, {});

  await until(() => hear.mock.calls.length > 0);
  expect(lines.filter((line) => line.includes("jsonParseError"))).toHaveLength(3);
  expect(lines.join()).not.toContain("secret");
  expect(news).toEqual([]);
});

test("only what is too long for the service fails, and all else goes on", async () => {
  const mostBytes = 5_000;
  server.answer("test.message", ({ text, body }) => {
    if (text.length > mostBytes) server.closeConnections(1009);
    else return body;
  });
  // 600,000 letters of two bytes each make 1.2 MB in UTF-8. The channel refuses this by itself,
  // before it records or sends anything.
  const endless = () => send("test.message", {}, { text: "ä".repeat(600_000) });
  expect(endless).toThrow(expect.objectContaining({ code: 8001 }));
  expect(server.requestsOf("test.message")).toEqual([]);

  // The text alone is exactly at the limit; the head and the JSON around it take the packet over.
  const long = send("test.message", {}, { text: "x".repeat(mostBytes) });
  const short = send("test.message", {}, { text: "short" });
  // Close code 1009 does not say which frame was too long, so the longest waiting request is given
  // up. The short one is repeated on the next connection.
  await expect(long).rejects.toMatchObject({ errorCode: 8001 });
  vi.advanceTimersByTime(500);
  await expect(short).resolves.toMatchObject({ text: "short" });
  expect(news).toEqual(["disconnected", "reconnected", "connected"]);
});

test("a check refuses a request before anything is sent", () => {
  channel.registerBeforeSendInterceptor((command) => {
    // Checks are given the last word of a command, here "question" from "test.question".
    if (command === "question") throw new Error("too often");
  });
  expect(() => send("test.question")).toThrow("too often");
  expect(server.requestsOf("test.question")).toEqual([]);
});

test("ends the waiting requests of a user who logs out, and only those", async () => {
  server.answer("test.silent", undefined);
  ChatCore.store.set("login", { a2Key: "key" });
  const answer = send("test.silent");
  // The first packet already carries the session key in its head, and that decides whose request
  // it is. The second is built without one, so it outlasts the logout and ends only with the
  // channel.
  ChatCore.store.clear("login");
  const anonymous = send("test.silent");

  channel.rejectPendingRequests();
  await expect(answer).rejects.toMatchObject({ errorCode: 3005 });
  channel.dispose();
  await expect(anonymous).rejects.toMatchObject({ errorCode: 2800 });
  expect(() => send("test.silent")).toThrow("destroyed");
});

test("tries at once for somebody who comes back to the page", async () => {
  ChatCore.store.set("activityMonitor", { isActive: false });
  server.refuseConnections(true);
  await until(() => news.includes("disconnected"));
  for (let attempt = 0; attempt < 12; attempt++) {
    vi.advanceTimersByTime(60_000);
    // Lets the refusal of one attempt arrive before the clock moves on to the next.
    await new Promise((resolve) => setImmediate(resolve));
  }

  server.refuseConnections(false);
  ChatCore.store.set("activityMonitor", { isActive: true });
  notificationCenter.emitInnerEvent("activityStatusChange", { isActive: true });
  vi.advanceTimersByTime(500);
  await until(() => news.includes("connected"));
});

test("replaces the connection when the network is gone, which counts as a loss from then on", async () => {
  const handleLoss = vi.fn();
  notificationCenter.subscribeInnerEvent("socket_disconnected", handleLoss);
  notificationCenter.emitInnerEvent("networkStatusChange", {
    isNetworkOnline: false,
    networkType: "none",
  });
  expect(news).toEqual([]);
  vi.advanceTimersByTime(500);
  // Closing the old socket may report a loss too, but only a change of state is passed on, so the
  // event comes once.
  expect(handleLoss).toHaveBeenCalledTimes(1);
  await until(() => news.includes("connected"));
  expect(news).toEqual(["disconnected", "reconnected", "connected"]);
});

test("gives a slow line ten seconds for each attempt, unless the network has changed", async () => {
  const sockets: { onopen: (event: object) => void }[] = [];
  vi.stubGlobal(
    "WebSocket",
    class {
      onopen = (): void => {};
      constructor() {
        sockets.push(this);
      }
      close(): void {}
      /**
       * Has to exist, because the channel sends a heartbeat as soon as a socket opens.
       */
      send(): void {}
    },
  );
  await loseConnection();
  vi.advanceTimersByTime(500);
  // The attempt that began after the 500 ms pause is left alone until its full 10,000 ms are over;
  // the next millisecond replaces it.
  vi.advanceTimersByTime(9_999);
  expect(sockets).toHaveLength(1);
  vi.advanceTimersByTime(1);
  expect(sockets).toHaveLength(2);

  const network = { isNetworkOnline: true, networkType: "online" };
  notificationCenter.emitInnerEvent("networkStatusChange", network);
  // The second socket has used only 500 ms of its ten seconds, but it was begun on the former
  // network and so is not waited for. The third gets the full time again and may open after 6 s.
  vi.advanceTimersByTime(500);
  expect(sockets).toHaveLength(3);
  vi.advanceTimersByTime(6_000);
  sockets[2].onopen({});
  vi.unstubAllGlobals();
  expect(news).toEqual(["disconnected", "reconnected", "connected"]);
});

test("replaces a connection on which the login failed, after a pause", async () => {
  const connections = server.connectionCount;
  channel.reconnectLater();
  // The pause is 5 s. Until then the old connection stays in use and still answers.
  vi.advanceTimersByTime(4_000);
  await send("test.question");
  expect(server.connectionCount).toBe(connections);

  vi.advanceTimersByTime(1_000);
  await until(() => news.includes("reconnected"));
});

test.each([
  ["says nothing", 10_000, () => {}],
  [
    "cannot even be tried",
    500,
    () => {
      throw new Error("forbidden");
    },
  ],
])("leaves a first address that %s", async (_case, pause, open) => {
  // The connected channel from the setup is of no use here: the first attempt itself has to meet
  // the fake socket.
  channel.dispose();
  channel = new ChatChannel();
  vi.stubGlobal(
    "WebSocket",
    class {
      constructor() {
        open();
      }
      close(): void {}
    },
  );
  channel.init();
  // The first socket is made within `init`, so only that attempt gets the fake and the next
  // address is tried with a real one.
  vi.unstubAllGlobals();

  vi.advanceTimersByTime(pause - 1);
  // Falsy rather than false: when the socket could not even be made, there is no adapter to ask.
  expect(channel.getSocketAdapter()?.isConnected()).toBeFalsy();
  vi.advanceTimersByTime(1);
  await until(() => channel.getSocketAdapter()?.isConnected());
});
