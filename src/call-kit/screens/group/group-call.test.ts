// @vitest-environment happy-dom
import { type App, nextTick } from "vue";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { type GroupMemberProfile, QEPStore } from "#chat-engine";

import type { ChatInstance } from "../../service/call-engine.ts";
import { CallService } from "../../service/call-service.ts";
import {
  changeRemoteUser,
  removeRemoteUsers,
  writeRemoteUsers,
} from "../../service/participants.ts";
import { CallStore } from "../../store/call-store.ts";
import { createUserInfo } from "../../store/call-user-info.ts";
import { openCallView } from "../../testing/call-view.ts";
import { FakeCallEngine, settle } from "../../testing/fake-call-engine.ts";
import GroupCall from "./GroupCall.vue";

/**
 * Hoisted together with the mock below, whose factory reads it. It is changed per test to stand
 * for a phone.
 */
const device = vi.hoisted(() => ({ isPC: true }));
vi.mock(import("#common"), async (load) => {
  const common = await load();
  return Object.defineProperty({ ...common }, "isPC", { get: () => device.isPC });
});

/** "anna", who calls, "ben" and "chen", who are in the call, and others up to "member-74". */
const members = ["anna", "ben", "chen"]
  .concat(Array.from({ length: 72 }, (_, index) => `member-${index + 3}`))
  .map((userID) => ({ userID, nick: userID === "member-4" ? "Dora" : "", avatar: "" }));
/**
 * Answers like a paged server. The 75 members come in pages of 30, 30 and 15, and an offset of 75
 * gives an empty page.
 */
const getGroupMemberList = vi.fn(async ({ offset = 0, count = 0 }) => ({
  data: { memberList: members.slice(offset, offset + count) },
}));
/**
 * Finds members by ID whatever page they are on, which the search for somebody not loaded yet
 * depends on.
 */
const getGroupMemberProfile = vi.fn(async ({ userIDList }: { userIDList: readonly string[] }) => ({
  data: { memberList: members.filter(({ userID }) => userIDList.includes(userID)) },
}));
const chat = {
  getMyProfile: async () => ({ data: { userID: "anna" } }),
  getFriendProfile: async () => ({ data: { friendList: [], failureUserIDList: [] } }),
  getGroupProfile: async () => ({ data: { group: { memberCount: members.length } } }),
  getGroupMemberList,
  getGroupMemberProfile,
} as unknown as ChatInstance;

const store = CallStore.getInstance();
const fake = new FakeCallEngine();
let app: App;

beforeEach(async () => {
  device.isPC = true;
  store.reset("call", [], true);
  const service = CallService.getInstance(async () => fake.engine);
  await service.init({ userID: "anna", userSig: "signature", sdkAppID: 1, kov: chat });
  fake.asked.length = 0;
  // Forgets the calls of earlier tests but keeps the implementation. One test below expects that
  // the list wasn't asked for at all.
  getGroupMemberList.mockClear();
});
afterEach(() => {
  app.unmount();
  document.body.replaceChildren();
});

/**
 * Opens the view in a group call that is connected already: anna's own view, then ben and chen, in
 * this order. The tests that press a view by its index rely on it.
 */
async function openCall(): Promise<void> {
  // The second argument is the ID by which the tests find the user's own view.
  const localUserInfo = createUserInfo("anna", "localVideo");
  store.updateStore({
    localUserInfo,
    localUserInfoExcludeVolume: localUserInfo,
    callMediaType: 2,
    callRole: "caller",
    isGroup: true,
    groupID: "family",
    callStatus: "connected",
  });
  writeRemoteUsers([createUserInfo("ben"), createUserInfo("chen")]);
  app = openCallView(GroupCall);
  await nextTick();
}

/**
 * Opens the list of people to invite and waits until its first page has been read or has failed.
 */
async function openPicker(): Promise<void> {
  await openCall();
  store.update("call", "showSelectUser", true);
  await settle();
}

function findAll(selector: string): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>(selector)];
}

/**
 * Presses the button in the dialog whose whole text matches, so "member-7" wouldn't hit
 * "member-70". White space is collapsed, because a label can be made of several elements. A
 * missing button throws, lest a test go on without the press.
 */
async function press(text: string): Promise<void> {
  const button = findAll("[role=dialog] button").find(
    ({ textContent }) => textContent?.replace(/\s+/g, " ").trim() === text,
  );
  if (!button) throw new Error(`There is no button "${text}".`);

  button.click();
  await settle();
}

/**
 * Setting the value from a script fires no event, so both events are sent by hand. One tick is
 * enough for matches among the loaded members. Whoever expects a lookup by ID has to settle
 * afterwards.
 */
async function search(text: string): Promise<void> {
  const field = findAll("input")[0] as HTMLInputElement;
  field.value = text;
  field.dispatchEvent(new Event("input"));
  field.form?.dispatchEvent(new Event("submit"));
  await nextTick();
}

/**
 * Takes only the first child of each name, so the note behind people who are in the call is left
 * out.
 */
function readNames(): (string | undefined)[] {
  return findAll(".rows .name").map((name) => name.firstChild?.textContent?.trim());
}

/** The view that is large, and whether the buttons are folded. */
function readFocus(): unknown[] {
  const large = findAll(".tk-grid-item").find(({ style }) => style.width === "100vw");
  return [
    large?.querySelector("[class*=-container]")?.id,
    findAll(".button-panel-container")[0].classList.contains("close"),
  ];
}

test("on phones a press makes somebody large, until the next press or until that person leaves", async () => {
  device.isPC = false;
  const { happyDOM } = window as unknown as { happyDOM: { setViewport(size: object): void } };
  happyDOM.setViewport({ width: 390, height: 844 });
  await openCall();
  expect(readFocus()).toEqual(["localVideo", false]);

  const pressTile = async (index: number): Promise<void> => {
    findAll(".tk-grid-item_focus")[index].click();
    await nextTick();
  };
  await pressTile(2);
  // The views stand in the order anna, ben, chen, so index 2 is chen. The buttons fold while
  // somebody has been made large.
  expect(readFocus()).toEqual(["chen", true]);

  removeRemoteUsers(["ben"]);
  await nextTick();
  // Chen moves from index 2 to 1 when ben leaves. The large view must follow the person, not the
  // place.
  expect(readFocus()).toEqual(["chen", true]);

  removeRemoteUsers(["chen"]);
  await nextTick();
  // Nobody is large now, not even the user's own view as at the start, and the buttons are
  // unfolded again.
  expect(readFocus()).toEqual([undefined, false]);

  // Only the user's own view is left. The first press makes it large and the second undoes that.
  await pressTile(0);
  await pressTile(0);
  expect(readFocus()).toEqual([undefined, false]);
});

test("on desktops a press changes nothing, and whoever is on the way has a mark", async () => {
  await openCall();
  const places = (): string[] => findAll(".tk-grid-item").map(({ style }) => style.cssText);
  const before = places();
  findAll(".player-container")[0].click();
  await nextTick();
  expect(places()).toEqual(before);

  const findWaiting = (): string[] =>
    findAll(".stream-loading-container").map((mark) => mark.parentElement?.id ?? "");
  // Both are in the call but haven't entered yet. The user's own view has no mark.
  expect(findWaiting()).toEqual(["ben", "chen"]);
  changeRemoteUser("ben", { isEnter: true });
  await nextTick();
  expect(findWaiting()).toEqual(["chen"]);
});

test("members come page by page, and a page that could not be read comes with the next press", async () => {
  await openPicker();
  expect(readNames()).toHaveLength(30);

  // Fails the next request alone. Later ones are answered by the usual implementation.
  getGroupMemberList.mockRejectedValueOnce(new Error("no network"));
  await press("View more");
  expect(readNames()).toHaveLength(30);

  await press("View more");
  await press("View more");
  // The failed page has not moved the offset: the two presses read 30 to 59 and 60 to 74. A
  // skipped page would leave a gap in this list.
  expect(readNames()).toEqual(members.map(({ userID, nick }) => nick || userID));
  expect(document.body.textContent).not.toContain("View more");
});

test("a list that could not be read isn't an empty one, and can be asked for again", async () => {
  getGroupMemberList.mockRejectedValueOnce(new Error("no network"));
  await openPicker();
  expect(document.body.textContent).toContain("That did not work");
  await press("View more");
  expect(readNames()).toHaveLength(30);
  await search("nobody");
  await settle();
  // An empty result of a search has its own message, unlike a list that could not be read.
  expect(document.body.textContent).toContain("No such user");
});

test("whom the open chat has listed can be chosen at once, and the next page brings others", async () => {
  const group = QEPStore.getInstance();
  // The same group as that of the call, which is the condition for taking over the members already
  // listed.
  group.update("group", "currentGroupID", "family");
  group.update("group", "currentGroupMemberList", members.slice(0, 40) as GroupMemberProfile[]);
  await openPicker();
  expect(readNames()).toHaveLength(40);
  expect(getGroupMemberList).not.toHaveBeenCalled();
  await press("View more");
  // One press reads two pages. The first, 0 to 29, holds only known people, so the count stays 40
  // and the loop goes on. The second, 30 to 59, adds the 20 from 40 to 59.
  expect(readNames()).toHaveLength(60);
  // This store outlives the test. Left as it is, the next picker would begin with 40 members
  // instead of a first page.
  group.reset("group");
});

test("people are invited in the order in which they were chosen, whatever was searched meanwhile", async () => {
  await openPicker();
  await press("Done");
  // With nobody chosen, "Done" leaves the dialog open.
  expect(findAll(".dialog")).toHaveLength(1);

  await press("member-9");
  // "Dora" is the nickname of member-4, whose page is loaded, so the filter finds her although no
  // user ID matches.
  await search("Dora");
  expect(readNames()).toEqual(["Dora"]);
  await press("Dora");
  await search("");
  await press("member-3");
  await press("Done");

  expect(findAll(".dialog")).toHaveLength(0);
  // The order of the presses, not that of the list, where member-3 comes first.
  const userIDList = ["member-9", "member-4", "member-3"];
  expect(fake.asked).toContainEqual(["inviteUser", { userIDList }]);
  // The invited have their views at once, behind those who were there before.
  expect(findAll(".player-container").map(({ id }) => id)).toEqual(["ben", "chen", ...userIDList]);
});

test("a search finds a member whose page isn't loaded yet", async () => {
  await openPicker();
  await search("member-70");
  // Member-70 is on the third page and only the first is loaded, so the answer to the lookup by ID
  // has to be awaited.
  await settle();
  expect(readNames()).toEqual(["member-70"]);
  await press("member-70");
  await press("Done");
  expect(fake.asked).toContainEqual(["inviteUser", { userIDList: ["member-70"] }]);
});

test("whoever is in the call already can't be chosen", async () => {
  await openPicker();
  await press("ben Already in the call");
  expect(findAll(".chosen-row")).toHaveLength(0);

  await press("Select all");
  // Of the 30 loaded members, anna, ben and chen are in the call, which leaves 27.
  expect(findAll(".chosen-row")).toHaveLength(27);
});
