import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import { TestService } from "./test-service.ts";

type Messaging = typeof import("#messaging");

/** One person's client with what it has heard, each with modules of its own as on another device. */
class Person {
  static async logIn(service: TestService, name: string): Promise<Person> {
    const session = await service.register(name);
    vi.resetModules();
    // oxlint-disable-next-line no-restricted-imports -- Here the service meets its real client.
    const messaging = await import("#messaging");
    const person = new Person(session.userID, messaging, service.port);
    await person.client.login({ userID: session.userID, userSig: session.userSig });
    await vi.waitFor(() => expect(person.client.isReady()).toBe(true));
    return person;
  }

  readonly client;
  readonly received: string[] = [];
  readonly connectionStates: string[] = [];

  private constructor(
    readonly userID: string,
    private readonly messaging: Messaging,
    port: number,
  ) {
    const { create, Conversation, EVENT } = messaging;
    this.client = create({ SDKAppID: 1600000001, proxyServer: `ws://ws.localhost:${port}` })!;
    this.client.setLogLevel(4);
    this.client.use(Conversation);
    this.client.on(EVENT.MESSAGE_RECEIVED, ({ data }: { data: { payload: object }[] }) => {
      this.received.push(...data.map(({ payload }) => (payload as { text: string }).text));
    });
    this.client.on(EVENT.NET_STATE_CHANGE, ({ data }: { data: { state: string } }) =>
      this.connectionStates.push(data.state),
    );
  }

  async say(text: string, to: Person): Promise<void> {
    const conversationType = this.messaging.TYPES.CONV_C2C;
    const message = this.client.createTextMessage({
      to: to.userID,
      conversationType,
      payload: { text },
    });
    await this.client.sendMessage(message);
  }

  async conversationWith(other: Person) {
    const { data } = await this.client.getConversationProfile(`C2C${other.userID}`);
    const { unreadCount, lastMessage } = data.conversation;
    return { unreadCount, lastText: lastMessage.messageForShow };
  }
}

let service: TestService;
let annika: Person;
let robert: Person;

beforeAll(async () => {
  // People come back to the address that they know.
  service = await TestService.start({ PORT: String(await findFreePort()) });
  annika = await Person.logIn(service, "annika");
  robert = await Person.logIn(service, "robert");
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
  robert.received.length = 0;
  for (const text of before) await annika.say(text, robert);

  await service.pause();
  const waiting = during.map((text) => annika.say(text, robert));
  await vi.waitFor(() => expect(robert.connectionStates.at(-1)).toBe("disconnected"));
  await service.resume();
  await Promise.all(waiting);
  for (const text of after) await annika.say(text, robert);

  await vi.waitFor(() => expect(robert.received.length).toBeGreaterThanOrEqual(12), 20_000);
  expect(robert.received).toEqual(texts);
  expect(await robert.conversationWith(annika)).toEqual({ unreadCount: 14, lastText: "number 11" });
  expect(await annika.conversationWith(robert)).toMatchObject({ lastText: "number 11" });
}, 40_000);

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}
