// @vitest-environment happy-dom
import { createApp } from "vue";
import { expect, test, vi } from "vitest";

import {
  KitConstants,
  QEPCore,
  QEPGroupService,
  QEPStore,
  type GroupMemberProfile,
} from "#chat-engine";

import "../QEPSearch/search-screen-service.ts";
import GroupScreen from "./GroupScreen.vue";

const { NAME, METHOD } = KitConstants.QEPGroup.SERVICE;

test("another kit lets the user choose members, also one who is not listed yet", async () => {
  const groups = QEPGroupService.getInstance();
  // The switch does nothing, so the group and members put into the store below stay current.
  vi.spyOn(groups, "switchGroup").mockResolvedValue({});
  // The service knows zoe alone; any other ID gets an empty list, as for a user who doesn't exist.
  vi.spyOn(groups, "getGroupMemberProfile").mockImplementation((async ({
    userIDList,
  }: {
    userIDList: string[];
  }) => ({
    data: { memberList: userIDList[0] === "zoe" ? [{ userID: "zoe" }] : [] },
  })) as never);
  const store = QEPStore.getInstance();
  // The group counts three members but only two are listed, which leaves room for one who isn't
  // loaded.
  store.update("group", "currentGroup", { groupID: "club", memberCount: 3 } as never);
  const listed = [{ userID: "anna" }, { userID: "ben" }] as GroupMemberProfile[];
  store.update("group", "currentGroupMemberList", listed);
  const app = createApp(GroupScreen);
  app.mount(document.body.appendChild(document.createElement("main")));

  const callback = vi.fn();
  // Anna is in filterUserIDList and still has a row.
  const params = { groupID: "club", isNeedSearch: true, filterUserIDList: ["anna"] };
  QEPCore.getInstance().callService({
    serviceName: NAME,
    method: METHOD.SELECT_GROUP_MEMBER,
    params,
    callback,
  });
  // Functions, because the rows change with each search and have to be queried anew.
  const rows = () => [...document.querySelectorAll<HTMLElement>(".rows [role=checkbox]")];
  const names = () => rows().map((row) => row.querySelector(".one-line")?.textContent);
  // The choice is loaded with the first request.
  await vi.waitFor(() => expect(names()).toEqual(["anna", "ben"]), { timeout: 10_000 });
  // This clicks anna. The callback below must get zoe alone, so the click may leave no trace in
  // the result.
  rows()[0].click();

  search("nobody");
  await vi.waitFor(() => expect(document.body.textContent).toContain("该用户不存在"));
  // A search without a result shows its message and leaves the list as it was.
  expect(names()).toEqual(["anna", "ben"]);
  search("zoe");
  await vi.waitFor(() => expect(names()).toEqual(["zoe"]));
  rows()[0].click();
  document.querySelector<HTMLElement>(".transfer .button-primary")?.click();

  expect(callback).toHaveBeenCalledExactlyOnceWith([expect.objectContaining({ userID: "zoe" })]);
  // After the answer the choice disappears. Vue renders later, hence the wait.
  await vi.waitFor(() => expect(rows()).toEqual([]));
  app.unmount();
});

/**
 * Setting the value from a script fires no event, so the input event is sent by hand; Enter
 * follows it, when the field already has the new text.
 */
function search(text: string): void {
  const field = document.querySelector<HTMLInputElement>("input[type=search]")!;
  field.value = text;
  field.dispatchEvent(new Event("input"));
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
}
