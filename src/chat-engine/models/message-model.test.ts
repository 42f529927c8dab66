/*
 * Checks which fields a message model takes over, whose name it shows, how often it asks the
 * client about a call, and when it refuses a change. The engine and the store are shared with the
 * models, and the expected names rely on an empty friend list.
 */
import { TYPES } from "#messaging";
import { expect, test, vi } from "vitest";

import { MessageModel, QEPChatEngine, QEPStore } from "../index.ts";
import { FakeChatClient, sampleMessage } from "../testing/index.ts";

const engine = QEPChatEngine.getInstance();

test("takes over the message's fields, but none of the client's own", () => {
  const model = new MessageModel(sampleMessage({ _relayFlag: true }));
  model.progress = 0.5;
  // The second record knows nothing of `progress`, so the upload's state must outlive the update.
  model.updateProperties(sampleMessage({ status: "fail" }));

  expect(model).toMatchObject({ status: "fail", progress: 0.5, reactionList: [] });
  expect(model).not.toHaveProperty("_relayFlag");
});

test("shows who wrote it: friend remark, name card, nick or user ID", () => {
  const names = [{ nameCard: "Card", nick: "Nick" }, { nick: "Nick" }, {}].map(
    (fields) => new MessageModel(sampleMessage(fields)).getMessageContent().showName,
  );
  expect(names).toEqual(["Card", "Nick", "bob"]);

  // Plain objects inherit a `toString`; looking up the remark by this user ID must not return that
  // function.
  const toString = new MessageModel(sampleMessage({ from: "toString" }));
  expect(toString.getMessageContent().showName).toBe("toString");
  expect(QEPStore.getInstance().getData("friend", "friendList")).toEqual([]);
});

test("a notice that no screen draws has no content", () => {
  const notice = sampleMessage({ type: TYPES.MSG_GRP_SYS_NOTICE });
  expect(new MessageModel(notice).getMessageContent()).toEqual({});
});

test("asks once for what a call invitation says", () => {
  const client = new FakeChatClient();
  engine.chat = client.client;
  const model = new MessageModel(sampleMessage({ type: TYPES.MSG_CUSTOM }));

  // The answer is undefined both times, and even that must be remembered: the client sees one
  // call.
  expect([model.getSignalingInfo(), model.getSignalingInfo()]).toEqual([undefined, undefined]);
  expect(client.callsOf("getSignalingInfo")).toHaveLength(1);
  expect(new MessageModel(sampleMessage()).getSignalingInfo()).toBeUndefined();
  expect(client.callsOf("getSignalingInfo")).toHaveLength(1);
});

test("another type needs its payload", async () => {
  // The promise never settles, since only the call itself matters.
  const modify = vi.spyOn(engine.QEPChat, "modifyMessage").mockReturnValue(new Promise(() => {}));
  const message = sampleMessage();
  const model = new MessageModel(message);

  await expect(model.modifyMessage({ type: TYPES.MSG_CUSTOM })).rejects.toMatchObject({
    code: -100005,
  });
  expect(modify).not.toHaveBeenCalled();

  void model.modifyMessage({ payload: { text: "corrected" }, cloudCustomData: "" });
  // The very record given to the model is passed on, with the new payload already written into it.
  expect(modify).toHaveBeenCalledWith(message);
  expect(message.payload).toEqual({ text: "corrected" });
});
