/*
 * Checks how requests over a signal channel find their answers, are repeated and survive a lost
 * line, all against one scripted service. Each test gets a new channel, already greeted, for a
 * room that counts as joined. Answering a command with undefined keeps the service silent on it,
 * which is how timeouts and losses are provoked.
 */
import { afterAll, afterEach, beforeEach, expect, it } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import { SignalCommand, SignalCommandCode } from "../../protocol/index.ts";
import { ScriptedMediaService } from "../testing/scripted-media-service.ts";
import { createSignalChannel } from "../testing/signal-channels.ts";
import { SignalResponseEvent } from "./commands.ts";
import { waitForSetup } from "./joining-waits.ts";
import type { SignalChannel } from "./signal-channel.ts";

loggerManager.setLogLevel(5);
const service = await ScriptedMediaService.start();
let channel: SignalChannel;

const getUserList = {
  command: SignalCommand.GET_USER_LIST,
  responseCommand: SignalResponseEvent.USER_LIST_RES,
} as const;

beforeEach(async () => {
  service.begin();
  channel = createSignalChannel(service, { isJoined: true });
  await waitForSetup(channel);
});
afterEach(() => {
  channel.destroy();
  service.dropConnections();
});
afterAll(() => service.stop());

it("gives each request its own answer, and none of them one after the end", async () => {
  const answers = await Promise.all([1, 2].map(() => channel.sendWaitForResponse(getUserList)));
  expect(answers.map(({ data }) => data.seq)).toEqual([1, 2]);

  service.answer("get_user_list", undefined);
  await expect(channel.sendWaitForResponse({ ...getUserList, timeout: 20 })).rejects.toThrow(
    "get_user_list timeout observed",
  );
  // The expectation is attached before close(), so the rejection finds its handler already there.
  const aborted = expect(channel.sendWaitForResponse(getUserList)).rejects.toThrow("aborted");
  channel.close();
  await aborted;
});

it("repeats a request that got no answer, and ignores nonsense meanwhile", async () => {
  service.answer("get_user_list", undefined);
  const answer = channel.sendWaitForResponseWithRetry({ ...getUserList, timeout: 500, retries: 1 });
  // The first request has to arrive before the script changes, or it would be answered itself. It
  // stays silent, times out after 500 ms, and the repetition goes out with seq 2.
  await expect.poll(() => service.requests.length).toBe(1);
  service.push(SignalCommandCode.PEER_JOIN, undefined);
  service.answer("get_user_list", { data: { userList: [] } });
  expect((await answer).data.seq).toBe(2);
});

it("sends what was lost with the line as soon as it is back, as things stand by then", async () => {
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

  // Turned after both requests went out and before the line is cut: the second sending calls
  // data() again and gets true, while isOutdated() now stops the other request.
  isHeard = true;
  service.begin();
  service.dropConnections();
  await Promise.all([told, expect(outdated).rejects.toThrow("aborted")]);
  // The reconnect request leads, because the repeats wait for ONLINE, which is emitted only after
  // its answer.
  expect(service.requests).toMatchObject([
    { cmd: "reconnect" },
    { cmd: "publish_state_change", data: { isHeard: true } },
  ]);
});
