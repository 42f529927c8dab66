/*
 * Checks the attributes and counters that members keep for their group: how their sequence numbers
 * move, who is told of a change, and who is refused. Each test starts with a new public group that
 * Anna owns and Ben belongs to, while Carl stays outside. Requests mostly go through attempt,
 * which adds the group's id and gathers the code and the pushes.
 */
import { ErrorCode, type CommandName, type CommandRequest } from "#messaging/protocol";
import { beforeEach, expect, it } from "vitest";
import { createTestMessaging, type TestMessaging } from "../../testing/test-messaging.ts";

const READ = "group_open_attr_http_svc.get_group_attr";
const REPLACE = "group_open_http_svc.set_group_attr";
const SET = "group_open_http_svc.modify_group_attr";
const DELETE = "group_open_http_svc.delete_group_attr";
const CLEAR = "group_open_http_svc.clear_group_attr";
const COUNT = "group_open_http_svc.update_group_counter";

let messaging: TestMessaging;
let GroupId: string;

beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl");
  GroupId = messaging.ask("anna", "group_open_http_svc.create_group", {
    Name: "Team",
    Type: "Public",
    MemberList: [{ Member_Account: "ben" }],
  }).answer.GroupId;
});

/** Answers the code and whom the service tells of it. */
function attempt<Name extends CommandName>(
  userId: string,
  name: Name,
  body: Omit<CommandRequest<Name>, "GroupId">,
) {
  const request = { GroupId, ...body } as unknown as CommandRequest<Name>;
  const { answer, pushes } = messaging.ask(userId, name, request);
  return { code: answer.ErrorCode, told: pushes.map(({ to }) => to), pushes, answer };
}

/**
 * Gives the sequence number of the whole set first, then a text for each attribute with its own
 * number at the end, such as "b=2 2".
 */
function attributes() {
  const { AttrMainSeq, GroupAttrAry } = messaging.ask("ben", READ, {
    GroupId,
    GroupType: 0,
  }).answer;
  return [AttrMainSeq, ...GroupAttrAry.map(({ key, value, seq }) => `${key}=${value} ${seq}`)];
}

it("keeps what members set for their group, and refuses who hasn't heard of the last change", () => {
  const first = [
    { key: "__proto__", value: "1" },
    { key: "b", value: "1" },
  ];
  const set = attempt("ben", REPLACE, { AttrMainSeq: 0, GroupAttr: first });
  // Ben made the change and is told as well.
  expect(set.told).toEqual(["anna", "ben"]);
  expect(set.pushes[0].item).toMatchObject({
    Event: 6,
    GroupTips: [
      {
        MsgBody: {
          MsgGroupNewInfo: {
            GroupAttrOption: {
              GroupAttrSeq: 1,
              OpType: 1,
              PushChangedAttrValFlag: 1,
              GroupAttrInfo: [
                { Key: "__proto__", Val: "1", SubKeySeq: 1 },
                { Key: "b", Val: "1", SubKeySeq: 1 },
              ],
            },
          },
        },
      },
    ],
  });
  // Only b changes, so the set goes from 1 to 2 and b takes the number 2, while the other
  // attribute keeps 1.
  attempt("anna", SET, { AttrMainSeq: 1, GroupAttr: [{ key: "b", value: "2", seq: 1 }] });
  expect(attributes()).toEqual([2, "__proto__=1 1", "b=2 2"]);

  // The set is at 2 by now, so whoever still says 1 has missed a change, and all four ways of
  // writing must refuse.
  const outdated = { AttrMainSeq: 1, GroupAttr: [{ key: "b", value: "3", seq: 1 }] };
  for (const name of [REPLACE, SET, DELETE, CLEAR] as const) {
    expect([name, attempt("ben", name, outdated).code]).toEqual([
      name,
      ErrorCode.GROUP_VALUE_CHANGED,
    ]);
  }
  expect(attempt("ben", DELETE, { AttrMainSeq: 2, GroupAttr: [{ key: "b" }] }).code).toBe(0);
  expect(attributes()).toEqual([3, "__proto__=1 1"]);
  expect(attempt("ben", CLEAR, { AttrMainSeq: 3 }).code).toBe(0);
  // Clearing counts on to 4 and doesn't start again at 0, so older numbers stay outdated.
  expect(attributes()).toEqual([4]);
});

it("counts for a group", () => {
  const change = (Mode: "Set" | "Increase" | "Decrease", Value: number) =>
    attempt("ben", COUNT, { Mode, GroupCounter: [{ Key: "likes", Value }] });
  // 5, then 8 after the increase, then 7 after the decrease.
  change("Set", 5);
  change("Increase", 3);
  const { answer, told } = change("Decrease", 1);
  expect(answer).toMatchObject({ GroupCounter: [{ Key: "likes", Value: 7 }] });
  expect(told).toEqual(["anna", "ben"]);
  // The sum would go beyond the whole numbers that JavaScript holds exactly.
  expect(change("Increase", Number.MAX_SAFE_INTEGER).code).toBe(ErrorCode.BAD_REQUEST);
  const stored = messaging.ask("anna", "group_open_http_svc.get_group_counter", { GroupId }).answer;
  // Three changes succeeded, so the sequence is 3. The refused one left neither a count nor a
  // value behind.
  expect(stored).toMatchObject({ GroupCounterSeq: 3, GroupCounter: [{ Key: "likes", Value: 7 }] });
});

it("lets strangers read and change nothing, and muted members change nothing", () => {
  const attribute = { AttrMainSeq: 0, GroupAttr: [{ key: "a", value: "b" }] };
  const counter = { Mode: "Set" as const, GroupCounter: [{ Key: "a", Value: 1 }] };
  expect(attempt("carl", READ, { GroupType: 0 }).code).toBe(ErrorCode.UNKNOWN_GROUP);
  expect(attempt("carl", SET, attribute).code).toBe(ErrorCode.UNKNOWN_GROUP);
  expect(attempt("carl", COUNT, counter).code).toBe(ErrorCode.UNKNOWN_GROUP);

  const mute = { GroupId, Member_Account: "ben", ShutUpTime: 60 };
  messaging.ask("anna", "group_open_http_svc.modify_group_member_info", mute);
  expect(attempt("ben", SET, attribute).code).toBe(ErrorCode.SENDER_MUTED);
  expect(attempt("ben", COUNT, counter).code).toBe(ErrorCode.SENDER_MUTED);
  // Being muted stops writing alone, so reading still works.
  expect(attempt("ben", READ, { GroupType: 0 }).code).toBe(0);

  messaging.ask("anna", "group_open_http_svc.destroy_group", { GroupId });
  // Once the group is gone, even its former owner is answered like a stranger.
  expect(attempt("anna", READ, { GroupType: 0 }).code).toBe(ErrorCode.UNKNOWN_GROUP);
});
