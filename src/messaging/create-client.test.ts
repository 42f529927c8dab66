/*
 * Drives `create` and the client's life against a scripted server: one client for an application,
 * its replacement after or during `destroy`, and the installation of plug-ins. The server is
 * shared by all tests and so is `ChatCore`, so each test destroys its last client before the next
 * one begins.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import { create, EVENT, Group, type ChatInstance, type ChatPlugin } from "./index.ts";
import { ScriptedServer } from "./testing/index.ts";
import { ChatCore } from "./core/client-hub.ts";

const APPLICATION = 1400000001;

interface Greeter {
  greet(): string;
  greetLater(): Promise<string>;
}

let server: ScriptedServer;

beforeAll(async () => {
  server = await ScriptedServer.start();
});
afterAll(() => server.close());

function createClient(): ChatInstance {
  // `create` answers null when it refuses, which the cast leaves out; the refusals are tested on
  // `create` itself.
  const client = create({ SDKAppID: APPLICATION, proxyServer: server.address }) as ChatInstance;
  client.setLogLevel(4);
  return client;
}

test("there is one client for an application until it is destroyed", async () => {
  const client = createClient();
  const { instanceId } = ChatCore.store.get("instance")!;
  expect(instanceId).toMatch(/^[0-9a-f]{32}$/);
  // The number and its text form mean the same application, so this gives back the existing
  // client.
  expect(create({ SDKAppID: String(APPLICATION) })).toBe(client);
  // The connection is made in the background, so the test waits for it. The one of the next client
  // brings the count to 2.
  await vi.waitFor(() => expect(server.connectionCount).toBe(1));

  const complain = vi.spyOn(console, "error").mockReturnValue();
  // Refused because it isn't a number; the next one because a client for another application still
  // exists. Each refusal is reported on the console, which is silenced and counted here.
  expect(create({ SDKAppID: "letters" })).toBeNull();
  expect(create({ SDKAppID: APPLICATION + 1 })).toBeNull();
  expect(complain).toHaveBeenCalledTimes(2);

  const handleDestroy = vi.fn();
  client.on(EVENT.SDK_DESTROY, handleDestroy);
  await client.destroy();
  expect(handleDestroy).toHaveBeenCalledWith({ SDKAppID: APPLICATION });

  expect(client.isReady()).toBe(false);

  const next = createClient();
  expect(ChatCore.store.get("instance")?.instanceId).not.toBe(instanceId);
  await vi.waitFor(() => expect(server.connectionCount).toBe(2));
  await next.destroy();
});

test("whoever needs a client before the last one has logged out gets a new one", async () => {
  const client = createClient();
  await client.login({ userID: "ann", userSig: "signature" });
  server.answer("im_open_status.wslogout", undefined);
  // Not awaited, so that the next client is created and logs in while this one is still ending.
  // Waiting for `end` after that shows that the late end leaves "bob" logged in.
  const end = client.destroy();
  await server.received("im_open_status.wslogout");

  const next = createClient();
  await next.login({ userID: "bob", userSig: "signature" });
  await end;
  expect(next.getLoginUser()).toBe("bob");
  server.answer("im_open_status.wslogout", {});
  await next.destroy();
});

test("plug-ins are installed once, and a second client reaches only its own", async () => {
  const installed: string[] = [];
  // Every plug-in made here has the same name for the client; the argument only tells in the
  // results which of them was installed.
  const greeter = (name: string): ChatPlugin => ({
    name: "Greeter",
    install({ helper }) {
      installed.push(name);
      helper.registerApi({ apiName: "greet", context: { greet: () => name } });
      // `greetLater` is registered by name alone, and its function comes from `load`, so callers
      // get a promise.
      const load = async () => ({ greetLater: async () => name });
      helper.registerLateApi({ apiNames: ["greetLater"], load });
    },
  });
  const group: ChatPlugin = {
    name: "Group",
    // Claims "AVChatRoom" as its own. That plug-in is then handed to this `install` and its own
    // isn't called, although it stands earlier in the list: "alone" never shows up.
    getInstalledSubPlugins: () => ["AVChatRoom"],
    install: (_core, subPlugins) => installed.push(`Group with ${subPlugins[0]?.name}`),
  };
  const liveGroup: ChatPlugin = { name: "AVChatRoom", install: () => installed.push("alone") };

  const client = createClient();
  client.use([greeter("first"), liveGroup, group]);
  // Both names are already taken, so nothing is installed and `greetLater` still answers "first".
  client.use([greeter("again"), liveGroup]);
  expect(await (client as unknown as Greeter).greetLater()).toBe("first");
  await client.destroy();
  const next = createClient();
  next.use(greeter("second"));
  // The new client installs a plug-in of the same name afresh and must not reach the functions of
  // the destroyed one.
  expect((next as unknown as Greeter).greet()).toBe("second");
  expect(await (next as unknown as Greeter).greetLater()).toBe("second");
  expect(installed).toEqual(["first", "Group with AVChatRoom", "second"]);
  await next.destroy();
});

test("a sub-plug-in may have nothing to install", async () => {
  const client = createClient();
  // The sub-plug-in has no `install`, yet it must still be listed as installed.
  client.use([Group, { name: "AVChatRoom" }]);
  expect(Group.getInstalledSubPlugins()).toEqual(["AVChatRoom"]);
  await client.destroy();
});
