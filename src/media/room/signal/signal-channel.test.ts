import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import { SignalCommand, SignalCommandCode } from "../../protocol/index.ts";
import { ScriptedMediaService } from "../testing/scripted-media-service.ts";
import { SignalResponseEvent } from "./commands.ts";
import { waitForSetup } from "./joining-waits.ts";
import { SignalChannel } from "./signal-channel.ts";

const DEAD_ADDRESS = "ws://localhost:1";

loggerManager.setLogLevel(5);
const service = await ScriptedMediaService.start();
const channels: SignalChannel[] = [];
const getUserList = {
  command: SignalCommand.GET_USER_LIST,
  responseCommand: SignalResponseEvent.USER_LIST_RES,
} as const;

beforeEach(() => service.begin());
afterEach(() => {
  vi.useRealTimers();
  channels.splice(0).forEach((channel) => channel.destroy());
  service.dropConnections();
  vi.unstubAllGlobals();
});
afterAll(() => service.stop());

function createChannel({ url = `ws://${service.host}`, isJoined = false } = {}): SignalChannel {
  const room = {
    enableSPC: true,
    proxy_ws: "",
    scheduleResult: {},
    isJoining: !isJoined,
    isJoined,
    isLeft: false,
    syncUserList: vi.fn(),
    checkConnectionsToReconnect: vi.fn(),
    reJoin: vi.fn(),
    getLogger: () => loggerManager.createLogger({ id: "r" }),
  };
  const channel = new SignalChannel({
    room: room as never,
    sdkAppId: 1,
    userId: "ben",
    userSig: "a secret",
    url,
    backupUrl: `ws://${service.host}`,
  });
  channels.push(channel);
  return channel;
}

it("joins over the backup address when the main one is dead", async () => {
  const channel = createChannel({ url: DEAD_ADDRESS });
  await waitForSetup(channel);
  expect(channel.getSignalInfo().clientIp).toBe("10.0.0.1");
});

it("doesn't wait for ever for a service that opens and says nothing", async () => {
  service.greets = false;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const refused = expect(waitForSetup(createChannel())).rejects.toThrow("did not greet in time");
  await vi.advanceTimersByTimeAsync(10_000);
  await refused;
});

it("leaves a new socket alone until it has had time to speak", async () => {
  service.greets = false;
  const channel = createChannel({ isJoined: true });
  await channel.connect();
  await channel.startReconnection();
  expect(channel.isConnected).toBe(true);
});

it("gives each request its own answer, and none of them one after the end", async () => {
  const channel = createChannel({ isJoined: true });
  await channel.connect();
  const answers = await Promise.all([1, 2].map(() => channel.sendWaitForResponse(getUserList)));
  expect(answers.map(({ data }) => data.seq)).toEqual([1, 2]);

  service.answer("get_user_list", undefined);
  await expect(channel.sendWaitForResponse({ ...getUserList, timeout: 20 })).rejects.toThrow(
    "get_user_list timeout observed",
  );
  const aborted = expect(channel.sendWaitForResponse(getUserList)).rejects.toThrow("aborted");
  channel.close();
  await aborted;
});

it("repeats a request that got no answer, and ignores nonsense meanwhile", async () => {
  const channel = createChannel({ isJoined: true });
  await waitForSetup(channel);
  service.answer("get_user_list", undefined);
  const answer = channel.sendWaitForResponseWithRetry({ ...getUserList, timeout: 500, retries: 1 });
  await expect.poll(() => service.requests.length).toBe(1);
  service.push(SignalCommandCode.PEER_JOIN, undefined);
  service.answer("get_user_list", { data: { userList: [] } });
  expect((await answer).data.seq).toBe(2);
});

it("sends what was lost with the line as soon as it is back, as things stand by then", async () => {
  const channel = createChannel({ isJoined: true });
  await waitForSetup(channel);
  service.begin({ publish_state_change: undefined, unpublish: undefined });
  let isHeard = false;
  const told = channel.sendWaitForResponseWithRetry({
    command: SignalCommand.PUBLISH_STATE_CHANGE,
    data: () => ({ isHeard }),
    responseCommand: SignalResponseEvent.PUBLISH_STATE_CHANGE_RESULT,
  });
  const outdated = channel.sendWaitForResponseWithRetry({
    command: SignalCommand.UNPUBLISH,
    responseCommand: SignalResponseEvent.UNPUBLISH_RESULT,
    isOutdated: () => isHeard,
  });
  await expect.poll(() => service.commands).toEqual(["publish_state_change", "unpublish"]);

  isHeard = true;
  service.begin();
  service.dropConnections();
  await Promise.all([told, expect(outdated).rejects.toThrow("aborted")]);
  expect(service.requests).toMatchObject([
    { cmd: "reconnect" },
    { cmd: "publish_state_change", data: { isHeard: true } },
  ]);
});

it("takes its place in the room again as soon as there is a new network", async () => {
  const page = new EventTarget();
  vi.stubGlobal("addEventListener", page.addEventListener.bind(page));
  vi.stubGlobal("removeEventListener", page.removeEventListener.bind(page));
  const channel = createChannel({ isJoined: true });
  await waitForSetup(channel);

  // The first new socket is lost before it has an answer.
  service.answer("reconnect", undefined);
  page.dispatchEvent(new Event("online"));
  await expect.poll(() => service.commands).toEqual(["reconnect"]);
  service.answer("reconnect", {});
  service.dropConnections();
  await expect.poll(() => service.commands).toEqual(["reconnect", "reconnect"]);
  await expect.poll(() => channel.isOnline).toBe(true);
});
