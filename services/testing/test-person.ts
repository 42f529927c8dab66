import { afterAll, beforeAll, expect, vi } from "vitest";

import { TestService } from "./test-service.ts";

type Messaging = typeof import("#messaging");
export type ChatMessage = import("#messaging").ChatMessage;
export type EventContents = import("#messaging").EventContents;

/** Registers somebody and logs in with the real client, which gets modules of its own as on another device. */
export async function enterPerson(service: TestService, name: string, port = service.port) {
  const session = await service.register(name);
  vi.resetModules();
  // oxlint-disable-next-line no-restricted-imports -- Here the service meets its real client.
  const messaging: Messaging = await import("#messaging");
  const { AVChatRoom, CloudSearch, Conversation, create, EVENT, Friend, Group, MessageEnhancer } =
    messaging;
  const proxyServer = `ws://ws.localhost:${port}`;
  const client = create({ SDKAppID: 1600000001, proxyServer })!;
  client.setLogLevel(4);
  client.use([Conversation, Friend, Group, AVChatRoom, MessageEnhancer, CloudSearch]);
  const received: ChatMessage[] = [];
  client.on(EVENT.MESSAGE_RECEIVED, ({ data }) => void received.push(...data));
  await client.login({ userID: session.userID, userSig: session.userSig });
  await vi.waitFor(() => expect(client.isReady()).toBe(true));
  return { client, received, userID: session.userID };
}

export type Person = Awaited<ReturnType<typeof enterPerson>>;

/** Enters people before the tests of a file, at a service of their own, and lets them leave after the last. */
export function enterTogether(...names: readonly string[]): Person[] {
  const people = names.map(() => ({}) as Person);
  let service: TestService;
  beforeAll(async () => {
    service = await TestService.start();
    for (const [index, name] of names.entries()) {
      Object.assign(people[index], await enterPerson(service, name));
    }
  }, 30_000);
  afterAll(async () => {
    await Promise.all(people.map(({ client }) => client.destroy()));
    await service.stop();
  });
  return people;
}
