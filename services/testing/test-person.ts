import { expect, vi } from "vitest";

import type { TestService } from "./test-service.ts";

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
