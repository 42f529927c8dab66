import { beforeEach, expect, test, vi } from "vitest";

import { QEPConversationService, QEPCore, QEPFriendService } from "#chat-engine";

import { provideAppServices } from "../../shared/app-services.ts";
import { ConversationMenuModel } from "./conversation-menu.ts";
import "./conversation-screen-service.ts";

interface Call {
  readonly method: string;
  readonly params: { readonly isRadio?: boolean; readonly memberList?: unknown };
}

const core = QEPCore.getInstance();
const calls: Call[] = [];
/** What the user does in the friend picker and in the form for a new group. */
let answers: Record<string, unknown> = {};
/**
 * Notes each call and answers at once, so everything up to the friendship check happens within the
 * click.
 */
const screens = {
  onCall(method: string, params: Call["params"], callback: (answer: unknown) => void) {
    calls.push({ method, params });
    callback(answers[method]);
  },
};

beforeEach(() => {
  vi.spyOn(QEPFriendService.getInstance(), "checkFriend").mockResolvedValue({
    code: 0,
    data: {
      successUserIDList: [{ userID: "lin", code: 0, relation: "Relation_Type_BothWay" }],
      failureUserIDList: [],
    },
  });
  provideAppServices({ canInteractWith: async () => true } as never);
});

test("the menu offers what the app has screens for, and opens the chat with whom the user picks", async () => {
  const open = vi
    .spyOn(QEPConversationService.getInstance(), "switchConversation")
    .mockResolvedValue({});
  const menu = ConversationMenuModel.getInstance();
  // Neither screen is registered yet, so there is nothing to offer.
  expect(menu.getMenu()).toEqual([]);

  core.registerService("QEPContactService", screens);
  expect(menu.generateMenuList().map(({ text }) => text)).toEqual(["发起单聊"]);
  core.registerService("QEPGroupService", screens);
  const [oneToOne, group] = menu.generateMenuList();
  // The search menu gets its entries from the same list, built when it is asked for, so the
  // screens registered just now are in it.
  expect(core.getExtensionList("searchMore").map(({ text }) => text)).toEqual([
    "发起单聊",
    "发起群聊",
  ]);

  // The user closes the picker without choosing anybody.
  answers = { selectFriend: undefined };
  oneToOne.listener?.onClicked(oneToOne);
  expect(open).not.toHaveBeenCalled();

  answers = { selectFriend: [{ userID: "lin" }], createGroup: { groupID: "team" } };
  oneToOne.listener?.onClicked(oneToOne);
  // The friendship is checked asynchronously before a one-to-one chat opens, so this needs
  // waiting. The group below takes no such step.
  await vi.waitFor(() => expect(open).toHaveBeenLastCalledWith("C2Clin"));
  group.listener?.onClicked(group);
  expect(open).toHaveBeenLastCalledWith("GROUPteam");
  // In order: the cancelled pick, the pick of one friend, the pick for a group, and the group
  // form, which has no such parameter.
  expect(calls.map(({ params }) => params.isRadio)).toEqual([true, true, false, undefined]);
});
