/*
 * Checks the two decisions about where a message list goes: whether an update brings a message
 * worth moving to, and when a jump to a certain message is over. Both objects remember earlier
 * updates, so the order of calls within a test is part of what it checks.
 */
import { MessageModel } from "#chat-engine";
import { sampleMessage } from "#chat-engine/testing";
import { expect, test } from "vitest";

import { NewestMessage, PendingJump } from "./following.ts";

const old = () => new MessageModel(sampleMessage());
const deleted = () => new MessageModel(sampleMessage({ isDeleted: true }));
const received = () => new MessageModel(sampleMessage({ flow: "in" }));
const sent = () => new MessageModel(sampleMessage({ flow: "out" }));

test.each([
  {
    what: "a chat is opened",
    before: undefined,
    after: received,
    isReadingOlder: true,
    moves: true,
  },
  { what: "a message comes", before: old, after: received, isReadingOlder: false, moves: true },
  {
    what: "one comes while reading",
    before: old,
    after: received,
    isReadingOlder: true,
    moves: false,
  },
  { what: "the reader writes", before: old, after: sent, isReadingOlder: true, moves: true },
  {
    what: "the newest is deleted",
    before: deleted,
    after: sent,
    isReadingOlder: true,
    moves: false,
  },
  {
    what: "the list is emptied",
    before: old,
    after: undefined,
    isReadingOlder: false,
    moves: false,
  },
])("when $what, the view moves: $moves", ({ before, after, isReadingOlder, moves }) => {
  const newest = new NewestMessage();
  // Only sets what was newest before. With undefined it stays as in a list just opened.
  newest.handleUpdate(before?.(), false);
  const next = after?.();

  // A sent message moves even a reader of older ones, but not when the one before it was deleted.
  expect(newest.handleUpdate(next, isReadingOlder)).toBe(moves);
  // What happens to a message later (it is read, or answered with an emoji) leaves the view alone.
  expect(newest.handleUpdate(next, false)).toBe(false);
});

test("a jump waits for its target, and ends without it when the target no longer exists", () => {
  // The two need different IDs, since a jump finds its target by ID.
  const [target, other] = [old(), old()];
  const jump = new PendingJump();

  expect(jump.aimAt(target, [target])).toBe(target);
  expect(jump.isPending).toBe(false);

  jump.aimAt(target, [other]);
  // A filled list without the target does not end the jump as long as the list has not been
  // emptied since aiming.
  expect(jump.handleUpdate([other])).toBeUndefined();
  expect(jump.handleUpdate([])).toBeUndefined();
  expect(jump.handleUpdate([other, target])).toBe(target);
  expect(jump.isPending).toBe(false);

  jump.aimAt(target);
  jump.handleUpdate([]);
  expect(jump.isPending).toBe(true);
  // The first filled list after the empty one decides. It lacks the target, so the jump ends with
  // nothing found.
  expect(jump.handleUpdate([other])).toBeUndefined();
  expect(jump.isPending).toBe(false);
});
