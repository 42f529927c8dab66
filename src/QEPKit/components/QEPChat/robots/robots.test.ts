// @vitest-environment happy-dom
import { QEPChatEngine, QEPChatService, QEPStore, readRobotAnswer } from "#chat-engine";
import { sampleMessage } from "#chat-engine/testing";
import { effectScope } from "vue";
import { afterEach, expect, test, vi } from "vitest";

import { useRobotWork } from "./robot-work.ts";
import { TypeWriter } from "./type-writer.ts";

const { MSG_CUSTOM } = QEPChatEngine.getInstance().TYPES;
/**
 * Packs the data as the JSON text of a custom message, the form in which robot answers arrive.
 */
const read = (data: unknown) =>
  readRobotAnswer({ type: MSG_CUSTOM, payload: { data: JSON.stringify(data) } });

// Restores the real clock even after a failed test, so that faked time does not leak into the next
// one.
afterEach(() => {
  vi.useRealTimers();
});

// The rows fix how pieces are joined, that an empty "chunks" gives way to "content", that a
// missing "isFinished" beside it counts as finished, and that pieces other than strings are
// skipped.
test.each([
  [
    { chunks: ["Hel", "lo"], isFinished: 0 },
    { text: "Hello", isFinished: false },
  ],
  [
    { chunks: "", content: "Hi" },
    { text: "Hi", isFinished: true },
  ],
  [{ errorInfo: "Too long" }, { text: "Too long" }],
  [
    { content: { form: 1 }, isFinished: 1 },
    { text: "", isCustom: true },
  ],
  [{ src: 22, msgKey: "1_2_3" }, { isBreak: true }],
  [{ chunks: [1, null, "a"] }, { text: "a" }],
])("an answer of %j is read", (data, answer) => {
  expect(read({ chatbotPlugin: 2, ...data })).toMatchObject(answer);
  // The same data without the plug-in mark is no robot answer.
  expect(read(data)).toBeUndefined();
});

test("a text is typed by whole characters, in a few seconds however long it is", async () => {
  vi.useFakeTimers();
  let typed = "";
  const writer = new TypeWriter((text) => {
    // No piece may start with the second half of a surrogate pair or end with the first, or an
    // emoji would be torn apart.
    expect(text).not.toMatch(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/);
    typed += text;
  });
  // These are 2000 characters. The pause is then 40 ms, its minimum, and the first piece has
  // ceil(2000 * 40 / 750) = 107 characters.
  const text = "👍你好 ".repeat(500);
  writer.add(text);
  writer.add("!");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typed).toBe(`${text}!`);

  // The queue is empty by now, so the first piece, "dr", is typed at once: ceil(7 * 150 / 750) =
  // 2. Stopping drops the other five characters.
  writer.add("dropped");
  writer.stop();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(typed.length).toBeLessThan(text.length + 1 + "dropped".length);
});

test("a robot is busy until it has answered, is stopped, or has been silent for too long", async () => {
  vi.useFakeTimers();
  const store = QEPStore.getInstance();
  const send = vi
    .spyOn(QEPChatService.getInstance(), "sendCustomMessage")
    .mockResolvedValue({ code: 0, data: {} as never });
  store.update("conversation", "currentConversationID", "C2C@RBT#1");
  // Outside a component, the scope owns the watcher and the clean-up of the timer.
  const scope = effectScope();
  const { isThinking, isBusy, stop } = scope.run(useRobotWork)!;
  const now = () => Math.floor(Date.now() / 1000);
  const question = (ID: string) => sampleMessage({ ID, flow: "out", time: now() });
  const answer = (text: string, isFinished: number) =>
    sampleMessage({
      ID: "answer",
      flow: "in",
      from: "@RBT#1",
      type: MSG_CUSTOM,
      payload: { data: JSON.stringify({ chatbotPlugin: 2, text, isFinished }) },
      sequence: 1,
      random: 2,
      time: 3,
    });

  store.update("chat", "messageList", [question("first")]);
  expect(isThinking.value).toBe(true);
  // The timer set by the new list fires after 31 seconds, one past the limit, and moves the clock
  // value on which "thinking" depends.
  await vi.advanceTimersByTimeAsync(32_000);
  expect(isBusy.value).toBe(false);

  store.update("chat", "messageList", [question("second")]);
  // Nothing has been answered yet, so stopping just marks the question as given up and sends no
  // request.
  stop();
  expect(isBusy.value).toBe(false);
  expect(send).not.toHaveBeenCalled();

  store.update("chat", "messageList", [answer("One", 0)]);
  expect([isThinking.value, isBusy.value]).toEqual([false, true]);
  stop();
  expect(isBusy.value).toBe(false);
  // The key joins sequence, random and time of the answer above.
  const data = '{"chatbotPlugin":2,"src":22,"msgKey":"1_2_3"}';
  expect(send).toHaveBeenCalledExactlyOnceWith(
    { to: "@RBT#1", payload: { data } },
    { messageControlInfo: { excludedFromLastMessage: true } },
  );

  // The given-up state was noted with the text "One". A longer text no longer matches it, so the
  // robot counts as busy again.
  store.update("chat", "messageList", [answer("One moment", 0)]);
  expect(isBusy.value).toBe(true);
  store.update("chat", "messageList", [answer("One moment, please", 1)]);
  expect(isBusy.value).toBe(false);
  scope.stop();
});
