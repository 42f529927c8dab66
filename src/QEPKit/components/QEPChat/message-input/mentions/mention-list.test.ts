// @vitest-environment happy-dom
import { QEPChatEngine } from "#chat-engine";
import { FakeChatClient } from "#chat-engine/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createApp, h, nextTick, ref, type App } from "vue";

import MentionList from "./MentionList.vue";

const PAGE_SIZE = 50;
/**
 * With 50 members to a page, these stand on the first, the fourth and the sixth page; the last is
 * alone on its page.
 */
const ZOES = new Map([
  [10, "Zoë Adams"],
  [160, "Zoë Baker"],
  [250, "Zoëlle"],
]);
const members = Array.from({ length: 251 }, (_, index) => ({
  userID: `u${index}`,
  nick: ZOES.get(index) ?? `Member ${index}`,
}));

/**
 * happy-dom lays nothing out, so the heights are worked out here: five rows of 36 px fit into the
 * list's 200, and six make 216 and overflow it.
 */
const [ROW_PX, LIST_PX] = [36, 200];
Object.defineProperties(HTMLElement.prototype, {
  clientHeight: { value: LIST_PX },
  scrollHeight: {
    get(this: HTMLElement) {
      return Math.max(LIST_PX, this.querySelectorAll("[role=option]").length * ROW_PX);
    },
  },
});

/**
 * The render function below reads it, so a new value reaches the mounted list as a new property.
 */
const query = ref("");
let client: FakeChatClient;
let app: App;
let page: HTMLElement;

beforeEach(async () => {
  client = new FakeChatClient();
  client.answer("getGroupProfile", { group: { groupID: "team", type: "Public" } });
  client.answer("getGroupMemberList", ({ offset = 0 }: { offset?: number }) => {
    const end = offset + PAGE_SIZE;
    // An offset of 0 ends the list: a request from 200 answers 250, and one from 250 answers 0.
    return { memberList: members.slice(offset, end), offset: end < members.length ? end : 0 };
  });
  const engine = QEPChatEngine.getInstance();
  await engine.login({ chat: client.client, SDKAppID: 1, userID: "alice", userSig: "s" });

  query.value = "";
  page = document.body.appendChild(document.createElement("div"));
  app = createApp(() =>
    h(MentionList, {
      groupID: "team",
      mention: { query: query.value, position: 1, left: 1, top: 1 },
    }),
  );
  app.mount(page);
  await vi.waitFor(() => expect(shownNames()).toContain("Member 1"));
});

afterEach(() => {
  app.unmount();
  page.remove();
});

const shownNames = () =>
  [...document.querySelectorAll("[role=option]")].map((option) => option.textContent!.trim());

test("all of a name are found, on however many pages, and typing on with the family name finds one", async () => {
  query.value = "z";
  await nextTick();
  query.value = "zoe";
  await vi.waitFor(() => expect(shownNames()).toEqual(["Zoë Adams", "Zoë Baker", "Zoëlle"]));
  // No member is called just "Zoë", so the blank does not end the search, and the family name
  // narrows it.
  query.value = "zoe b";
  await vi.waitFor(() => expect(shownNames()).toEqual(["Zoë Baker"]));
  query.value = "zoe by the sea";
  await vi.waitFor(() => expect(shownNames()).toEqual([]));
});

test("a page that cannot be loaded is not asked for again and again", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  client.fail("getGroupMemberList", new Error("NETWORK_TIMEOUT"));
  const asked = client.callsOf("getGroupMemberList").length;
  query.value = "zo";
  // Fifty milliseconds of real time let a repeated request show itself; just one more than before
  // is allowed.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(client.callsOf("getGroupMemberList")).toHaveLength(asked + 1);
});
