/*
 * Checks what the user is told, and what the functions answer, when contact operations succeed,
 * are refused or fail. The toast is replaced by a mock, and the methods of the engine's services
 * are spied on, so no request leaves the tests. Each test sets up the services' answers first,
 * runs one operation, then reads the collected texts.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ERROR_CODE, QEPConversationService, QEPFriendService } from "#chat-engine";

import { showToast } from "../../common/toast/show-toast.ts";
import { provideAppServices } from "../../shared/app-services.ts";
import {
  enterConversationFromContact,
  removeFriend,
  updateContactRemark,
} from "./contact-operations.ts";

// Vitest moves this call above the imports, so the operations get the mock as well.
vi.mock("../../common/toast/show-toast.ts", () => ({ showToast: vi.fn() }));

const friends = QEPFriendService.getInstance();
/**
 * A function, so that the calls are read when a test asks, not when the file loads.
 */
const toldTexts = () => vi.mocked(showToast).mock.calls.map(([{ message }]) => message);

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  // The mock lives as long as the file; without this, texts of one test would turn up in the next.
  vi.mocked(showToast).mockClear();
});

// The limit is 96. 48 Chinese characters make 96 and pass, 49 make 98 and fail. "é" lies below
// 0x100 and counts once. An emoji is two UTF-16 units of two bytes each, so 24 of them and an "x"
// make 97.
test.each([
  ["备".repeat(48), "修改备注成功"],
  ["备".repeat(49), "修改备注失败: 备注长度不得超过 96 字节"],
  ["é".repeat(96), "修改备注成功"],
  ["😀".repeat(24) + "x", "修改备注失败: 备注长度不得超过 96 字节"],
])("a remark is counted in bytes: %s", async (remark, text) => {
  const update = vi.spyOn(friends, "updateFriend").mockResolvedValue({ code: 0, data: undefined });
  // The list cannot be read again, yet the saved remark must still be told as a success.
  vi.spyOn(friends, "getFriendList").mockRejectedValue(new Error("offline"));

  await updateContactRemark("lin", remark);

  expect(toldTexts()).toEqual([text]);
  expect(update).toHaveBeenCalledTimes(text === "修改备注成功" ? 1 : 0);
});

test("a deletion that the service did not carry out is told as a failure", async () => {
  // The call itself resolves with code 0; only the empty success list shows that nobody was
  // deleted.
  const data = { successUserIDList: [], failureUserIDList: [] };
  vi.spyOn(friends, "deleteFriend").mockResolvedValue({ code: 0, data });

  await removeFriend("lin");

  expect(toldTexts()).toEqual(["删除好友失败"]);
});

const both = "Relation_Type_BothWay";
// After the contact come the relation that the service reports, whether the app allows the chat,
// the ID to be opened and the texts. The group opens although its row says false, because groups
// skip both checks.
test.each([
  ["a friend", { kind: "stranger", userID: "lin" } as const, both, true, "C2Clin", []],
  [
    "somebody who has not accepted",
    { kind: "stranger", userID: "lin" } as const,
    "Relation_Type_A_With_B",
    true,
    "",
    ["请先添加好友并等待对方同意"],
  ],
  [
    "a friend whom the app keeps apart",
    { kind: "stranger", userID: "lin" } as const,
    both,
    false,
    "",
    ["普通群成员之间不能私聊"],
  ],
  ["a group", { kind: "group", groupID: "team" } as const, "", false, "GROUPteam", []],
])("%s", async (_name, contact, relation, isAllowed, openedID, texts) => {
  const successUserIDList = [{ userID: "lin", code: 0 as const, relation }];
  vi.spyOn(friends, "checkFriend").mockResolvedValue({
    code: 0,
    data: { successUserIDList, failureUserIDList: [] },
  });
  provideAppServices({ canInteractWith: async () => isAllowed } as never);
  const open = vi
    .spyOn(QEPConversationService.getInstance(), "switchConversation")
    .mockResolvedValue({});

  expect(await enterConversationFromContact(contact)).toBe(openedID !== "");

  // An empty ID in the table stands for no call at all.
  expect(open.mock.calls.flat()).toEqual(openedID ? [openedID] : []);
  expect(toldTexts()).toEqual(texts);
});

test("a friend is not called a stranger when the service can't be asked", async () => {
  const error = Object.assign(new Error(), { errorMessage: "网络错误，请稍后重试" });
  // An entry of kind "friend" counts as one without a request, so the failure comes from the
  // second check.
  provideAppServices({ canInteractWith: () => Promise.reject(error) } as never);

  expect(await enterConversationFromContact({ kind: "friend", userID: "lin" } as never)).toBe(
    false,
  );

  expect(toldTexts()).toEqual(["网络错误，请稍后重试"]);
});

test("nor is anybody left without a word when nobody can say whether they are a friend", async () => {
  const code = ERROR_CODE.NETWORK_TIMEOUT;
  // Here the first check fails, with a code but no message to show.
  vi.spyOn(friends, "checkFriend").mockRejectedValue(Object.assign(new Error(), { code }));

  expect(await enterConversationFromContact({ kind: "stranger", userID: "lin" })).toBe(false);

  expect(toldTexts()).toEqual(["网络异常，请您检查网络设置"]);
});
