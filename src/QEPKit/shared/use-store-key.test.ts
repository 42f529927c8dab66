/*
 * Checks `useStoreKey` against the real store: that updates get through, that they end with the
 * scope, and what is there at the start.
 */
import { effectScope, nextTick, watch } from "vue";
import { expect, test, vi } from "vitest";

import { QEPStore } from "#chat-engine";

import { useStoreKey } from "./use-store-key.ts";

test("a record that the store changed in place counts as new, unwrapped, until the screen is gone", async () => {
  const store = QEPStore.getInstance();
  const contact = { userID: "lin", remark: "" };
  store.update("custom", "currentContactInfo", contact);
  const redraw = vi.fn();
  const scope = effectScope();
  const value = scope.run(() => {
    const info = useStoreKey("custom", "currentContactInfo");
    watch(info, redraw);
    return info;
  });
  expect(value?.value).toBe(contact);

  // The store gets the very same object again, so a plain assignment to the ref would trigger
  // nothing; `triggerRef` has to cause the redraw.
  contact.remark = "Lin from work";
  store.update("custom", "currentContactInfo", contact);
  await nextTick();
  expect(redraw).toHaveBeenCalledTimes(1);

  // Stopping the scope runs the `unwatch`, so the later update leaves the old record in place.
  scope.stop();
  store.update("custom", "currentContactInfo", {});
  expect(value?.value).toBe(contact);
});

test("an empty list is there before anybody announces it", () => {
  expect(useStoreKey("chat", "messageList").value).toEqual([]);
});
