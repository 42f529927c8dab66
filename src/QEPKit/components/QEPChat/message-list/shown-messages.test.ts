/*
 * Checks that ShownMessages hands back the same block records wherever nothing has changed, in a
 * long chat and when an older page is put in front. Each test feeds one instance several lists in
 * turn and counts the blocks that are new objects.
 */
import { MessageModel } from "#chat-engine";
import { sampleMessage } from "#chat-engine/testing";
import { expect, test } from "vitest";

import { ShownMessages, type MessageBlock } from "./shown-messages.ts";

const NONE: ReadonlySet<MessageModel> = new Set();

function messages(count: number): MessageModel[] {
  return Array.from({ length: count }, () => new MessageModel(sampleMessage()));
}

/**
 * Compares by identity: a block with equal content but a new record counts as changed, since it
 * would be drawn again.
 */
function changedBlocks(before: readonly MessageBlock[], after: readonly MessageBlock[]): number {
  return after.filter((block) => !before.includes(block)).length;
}

/**
 * The model stays the same object in the list, so only the returned set tells update that it has
 * changed.
 */
function change(model: MessageModel, fields: Parameters<typeof sampleMessage>[0]) {
  model.updateProperties(sampleMessage({ ID: model.ID, ...fields }));
  return new Set([model]);
}

function modelsIn(blocks: readonly MessageBlock[]): MessageModel[] {
  return blocks.flatMap((block) => block.messages.map(({ model }) => model));
}

test("a new, a changed and a deleted message each change one block of a long chat", () => {
  const list = messages(1000);
  const shown = new ShownMessages();
  const opened = shown.update(list, NONE);
  expect(modelsIn(opened)).toEqual(list);

  list.push(...messages(1));
  const received = shown.update(list, NONE);
  expect(changedBlocks(opened, received)).toBe(1);

  const changed = shown.update(list, change(list[500], { status: "fail" }));
  expect(changedBlocks(received, changed)).toBe(1);

  // Block 3 begins at index 192. With its first message deleted, the second begins it and takes
  // over its key.
  const [first, second] = opened[3].messages;
  const deleted = shown.update(list, change(first.model, { isDeleted: true }));
  expect(deleted[3]).toMatchObject({ key: opened[3].key });
  expect(deleted[3].messages[0].model).toBe(second.model);
  expect(deleted[3].messages[0].previousTime).toBe(opened[2].messages.at(-1)?.model.time);
  expect(changedBlocks(changed, deleted)).toBe(1);
});

test("an older page stands in blocks of its own; below it, only the first message sees who is before it", () => {
  const list = messages(70);
  const shown = new ShownMessages();
  const opened = shown.update(list, NONE);

  // The 70 messages stand in blocks of 64 and 6. The 20 older ones end where a known block begins,
  // which gives 20, 64 and 6.
  const older = messages(20);
  const blocks = shown.update([...older, ...list], NONE);

  expect(modelsIn(blocks)).toEqual([...older, ...list]);
  expect(blocks.slice(2)).toEqual(opened.slice(1));
  expect(changedBlocks(opened, blocks)).toBe(2);
  expect(blocks[1].messages[0].previousTime).toBe(older.at(-1)?.time);
  expect(blocks[1].messages.slice(1)).toEqual(opened[0].messages.slice(1));
});
