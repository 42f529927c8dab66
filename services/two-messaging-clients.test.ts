/*
 * Lets real messaging clients talk to a running service and checks that all sides end with the
 * same messages, counts and last text. A Person wraps a logged-in client and gathers the texts and
 * connection states it reports, while the tests send, cut connections and compare. The service and
 * two of the people are set up once, and their history carries over from test to test, so the
 * order of the tests matters.
 */
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import { TestLine } from "./testing/test-line.ts";
import { TestService } from "./testing/test-service.ts";

type Messaging = typeof import("#messaging");

/** One person's client with what it has heard, each with modules of its own as on another device. */
class Person {
  static async register(service: TestService, name: string): Promise<Person> {
    return Person.logIn(await service.register(name), service.port);
  }

  static async logIn(session: Record<string, string>, port: number): Promise<Person> {
    // Modules are dropped before the import, so each client evaluates copies of its own; otherwise
    // two people would share whatever state the modules keep.
    vi.resetModules();
    // oxlint-disable-next-line no-restricted-imports -- Here the service meets its real client.
    const messaging = await import("#messaging");
    const person = new Person(session, messaging, port);
    await person.client.login({ userID: session.userID, userSig: session.userSig });
    await vi.waitFor(() => expect(person.client.isReady()).toBe(true));
    return person;
  }

  readonly client;
  readonly received: string[] = [];
  readonly connectionStates: string[] = [];

  private constructor(
    readonly session: Record<string, string>,
    private readonly messaging: Messaging,
    port: number,
  ) {
    const { create, Conversation, EVENT } = messaging;
    this.client = create({ SDKAppID: 1600000001, proxyServer: `ws://ws.localhost:${port}` })!;
    this.client.setLogLevel(4);
    this.client.use(Conversation);
    this.client.on(EVENT.MESSAGE_RECEIVED, ({ data }) => {
      this.received.push(...data.map(({ payload }) => (payload as { text: string }).text));
    });
    this.client.on(EVENT.NET_STATE_CHANGE, ({ data }) => this.connectionStates.push(data.state));
  }

  get userID(): string {
    return this.session.userID;
  }

  async say(text: string, to: Person, cloudCustomData = ""): Promise<void> {
    const conversationType = this.messaging.TYPES.CONV_C2C;
    const message = this.client.createTextMessage({
      to: to.userID,
      conversationType,
      payload: { text },
      cloudCustomData,
    });
    await this.client.sendMessage(message);
  }

  async conversationWith(other: Person) {
    const { data } = await this.client.getConversationProfile(`C2C${other.userID}`);
    const { unreadCount, lastMessage } = data.conversation;
    return { unreadCount, lastText: lastMessage.messageForShow };
  }

  async textsWith(other: Person): Promise<string[]> {
    const { data } = await this.client.getMessageList({ conversationID: `C2C${other.userID}` });
    return data.messageList.map(({ payload }) => (payload as { text: string }).text);
  }
}

let service: TestService;
let annika: Person;
let robert: Person;

// With port 0, each resume() could give another number, while the clients keep the address they
// were created with.
beforeAll(async () => {
  // People come back to the address that they know.
  service = await TestService.start({ PORT: String(await findFreePort()) });
  annika = await Person.register(service, "annika");
  robert = await Person.register(service, "robert");
});

afterAll(async () => {
  await Promise.all([annika.client.destroy(), robert.client.destroy()]);
  await service.stop();
});

test("two people write to each other and see the same conversation", async () => {
  await annika.say("Hello Bob", robert);
  await annika.say("Are you there?", robert);
  await vi.waitFor(() => expect(robert.received).toEqual(["Hello Bob", "Are you there?"]));
  expect(await robert.conversationWith(annika)).toEqual({
    unreadCount: 2,
    lastText: "Are you there?",
  });
  // What a person writes doesn't count as unread for that person.
  expect(await annika.conversationWith(robert)).toEqual({
    unreadCount: 0,
    lastText: "Are you there?",
  });

  await robert.say("Yes", annika);
  await vi.waitFor(() => expect(annika.received).toEqual(["Yes"]));
  expect(await annika.conversationWith(robert)).toEqual({ unreadCount: 1, lastText: "Yes" });
});

test("a service that fails in mid-conversation costs no message and doubles none", async () => {
  const texts = Array.from({ length: 12 }, (_, index) => `number ${index}`);
  const [before, during, after] = [texts.slice(0, 4), texts.slice(4, 8), texts.slice(8)];
  // Emptied in place, since the client's listener pushes into this very array. The first test left
  // two texts in it.
  robert.received.length = 0;
  for (const text of before) await annika.say(text, robert);

  await service.pause();
  // They come before the log-in on the new socket, where strangers may send nothing large.
  const large = "x".repeat(20_000);
  // Not awaited yet: these are sent while the service is down, and waiting for one before resume()
  // could be in vain.
  const waiting = during.map((text) => annika.say(text, robert, large));
  // Makes sure that the client has noticed the break; after a quicker restart there might be no
  // reconnection to test.
  await vi.waitFor(() => expect(robert.connectionStates.at(-1)).toBe("disconnected"));
  await service.resume();
  await Promise.all(waiting);
  for (const text of after) await annika.say(text, robert);

  // At least 12, so that a doubled text ends the wait too and shows in the comparison below.
  await vi.waitFor(() => expect(robert.received.length).toBeGreaterThanOrEqual(12), 20_000);
  expect(robert.received).toEqual(texts);
  // Two unread from the first test and 12 from this one make 14. Robert hasn't marked anything as
  // read, and his "Yes" in between didn't do so either.
  expect(await robert.conversationWith(annika)).toEqual({ unreadCount: 14, lastText: "number 11" });
  expect(await annika.conversationWith(robert)).toMatchObject({ lastText: "number 11" });
}, 40_000);

test("a device that was away shows the same as one that stayed and one that is new", async () => {
  const phone = await Person.register(service, "sandra");
  const line = await TestLine.open(service.port);
  // Only the laptop goes through the line, so cutting it leaves the phone connected.
  const laptop = await Person.logIn(phone.session, line.port);
  expect(await laptop.textsWith(annika)).toEqual([]);

  line.cut();
  await vi.waitFor(() => expect(laptop.connectionStates.at(-1)).toBe("disconnected"));
  await annika.say("Hi", phone);
  await phone.say("Hello", annika);
  await phone.client.setMessageRead({ conversationID: `C2C${annika.userID}` });
  await annika.say("How are you?", phone);
  line.mend();
  // Three, because what the same user wrote on the phone counts as received on the laptop.
  await vi.waitFor(() => expect(laptop.received).toHaveLength(3), 10_000);

  const newcomer = await Person.logIn(phone.session, service.port);
  // One is unread: "Hi" was marked as read, "Hello" is the user's own, and the last text came
  // after the marking.
  for (const device of [phone, laptop, newcomer]) {
    await vi.waitFor(async () =>
      expect(await device.conversationWith(annika)).toEqual({
        unreadCount: 1,
        lastText: "How are you?",
      }),
    );
    expect(await device.textsWith(annika)).toEqual(["Hi", "Hello", "How are you?"]);
    await device.client.destroy();
  }
  line.close();
}, 20_000);

test("what somebody quotes arrives as it was said, and by whom", async () => {
  const lastBetween = async (one: Person, other: Person) => {
    const conversationID = `C2C${other.userID}`;
    return (await one.client.getMessageList({ conversationID })).data.messageList.at(-1)!;
  };
  // Robert does the quoting in both rounds: first the other person's words, then his own.
  for (const writer of [annika, robert]) {
    await writer.say("Lunch at one?", writer === annika ? robert : annika);
    const { ID: messageID } = await lastBetween(robert, annika);
    // "Somebody" is the name of neither person, and an abstract is missing. The expectation below
    // has both put right from the message with this ID: the writer's name and the text that was
    // quoted.
    const messageReply = { messageID, messageSender: "Somebody", messageType: 1 };
    await robert.say("Fine", annika, JSON.stringify({ messageReply }));
    const { cloudCustomData } = await lastBetween(annika, robert);
    const messageSender = writer === annika ? "annika" : "robert";
    expect(JSON.parse(cloudCustomData)).toEqual({
      messageReply: { ...messageReply, messageSender, messageAbstract: "Lunch at one?" },
    });
  }
});

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  // The number has to be read before closing, after which address() gives null.
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}
