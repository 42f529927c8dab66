// @vitest-environment happy-dom
import { QEPGroupService } from "#chat-engine";
import { expect, test, vi } from "vitest";

import { keepOpenChat, reopenChat } from "./open-chat.ts";

/**
 * vi.hoisted runs this ahead of the static imports, so the kept chat is in the storage before the
 * modules under test are loaded.
 */
const { STORAGE_KEY, left } = vi.hoisted(() => {
  const STORAGE_KEY = "zorvik_view";
  // Nobody is logged in here.
  const left = { openChat: { userID: "", conversationID: "GROUPboats" } };
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify(left));
  return { STORAGE_KEY, left };
});

test("a page that is loaded again before its chat is open leaves that to the next one", () => {
  const groups = QEPGroupService.getInstance();
  // The list never answers, so reopenChat is still waiting at pagehide. Its own keeper then writes
  // the kept record back, not the chat that is open now, which is none.
  const listGroups = vi.spyOn(groups, "getGroupList").mockReturnValue(new Promise(() => {}));
  keepOpenChat();
  void reopenChat(() => false);
  expect(listGroups).toHaveBeenCalled();

  window.dispatchEvent(new Event("pagehide"));
  expect(JSON.parse(sessionStorage.getItem(STORAGE_KEY)!)).toEqual(left);
});
