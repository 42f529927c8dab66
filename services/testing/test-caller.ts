import { expect, vi } from "vitest";

import type { TestService } from "./test-service.ts";

export type TestCaller = Awaited<ReturnType<typeof enterCaller>>;
type Rooms = Parameters<typeof import("#call-engine/testing").startDevice>[1];

export async function createRooms(): Promise<Rooms> {
  // oxlint-disable-next-line no-restricted-imports -- Here the service meets those who call each other.
  const { CallWorld } = await import("#call-engine/testing");
  return new CallWorld(Math.random, () => 5);
}

/** Somebody's device that can call others. It gets modules of its own, as in another browser. */
export async function enterCaller(
  service: TestService,
  session: Readonly<Record<string, string>>,
  rooms: Rooms,
) {
  const { userID, userSig } = session;
  vi.resetModules();
  // oxlint-disable-next-line no-restricted-imports -- As above.
  const { Conversation, create, Friend, Group, Signaling } = await import("#messaging");
  // oxlint-disable-next-line no-restricted-imports -- As above.
  const { startDevice } = await import("#call-engine/testing");
  const proxyServer = `ws://ws.localhost:${service.port}`;
  const client = create({ SDKAppID: 1600000001, proxyServer })!;
  client.setLogLevel(4);
  client.use([Conversation, Friend, Group, Signaling]);
  await client.login({ userID, userSig });
  await vi.waitFor(() => expect(client.isReady()).toBe(true));
  return { client, userID, device: await startDevice(client, rooms, userSig) };
}

/** The same where nobody gives the call engine a messaging client. */
export async function enterWithoutClient(
  service: TestService,
  session: Readonly<Record<string, string>>,
  rooms: Rooms,
): Promise<TestCaller> {
  vi.resetModules();
  // oxlint-disable-next-line no-restricted-imports -- As above.
  const { create } = await import("#messaging");
  // oxlint-disable-next-line no-restricted-imports -- As above.
  const { startDeviceAlone } = await import("#call-engine/testing");
  const proxyServer = `ws://ws.localhost:${service.port}`;
  const client = create({ SDKAppID: 1600000001, proxyServer })!;
  client.setLogLevel(4);
  const device = await startDeviceAlone(() => client, rooms, session);
  return { client, userID: session.userID, device };
}

/** What the call screens have heard, without the lines of the chat. */
export function toldTo({ device }: TestCaller): string[] {
  const lines = ["CALL_MESSAGE", "MESSAGE_SENT_BY_ME"];
  return device.events.map(({ name }) => name).filter((name) => !lines.includes(name));
}
