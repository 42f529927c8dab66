/*
 * Feeds hand-written short records to expandSimplifiedMessage and checks three forms: a message
 * with a list of elements, a tip and a notice.
 */
import { expect, it } from "vitest";
import { expandSimplifiedMessage } from "./simplified-messages.ts";

it("gives messages with short keys their full form", () => {
  const group = { GInf: { GN: "Concert", GT: "AVChatRoom", F_NN: "Ann" }, GId: "g1" };
  expect(
    expandSimplifiedMessage({
      ...group,
      E: 3,
      MS: 7,
      F_Account: "ann",
      MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "Hi" } }],
    }),
  ).toEqual({
    Event: 3,
    ToGroupId: "g1",
    MsgSeq: 7,
    From_Account: "ann",
    CloudCustomData: "",
    GroupInfo: { GroupName: "Concert", GroupType: "AVChatRoom", From_AccountNick: "Ann" },
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "Hi" } }],
  });

  // With Opt 1 the operator is also the listed member, so ben appears there although no L_Account
  // names him.
  const joined = { Opt: 1, O_Account: "ben", OpInf: { NN: "Ben" }, OnlineInf: { Num: 2, ET: 60 } };
  expect(expandSimplifiedMessage({ ...group, E: 6, MsgBody: joined })).toMatchObject({
    From_Account: "@KOV#SYSTEM",
    MsgBody: {
      OpType: 1,
      MsgMemberExtraInfo: [{ UserId: "ben", NickName: "Ben", ImageUrl: "" }],
      OnlineMemberInfo: { OnlineMemberNum: 2, ExpireTime: 60 },
    },
  });
  // MsgKey is worked out from the time: 1000 * 9 = 9000.
  expect(
    expandSimplifiedMessage({ ...group, E: 5, MTS: 9, MsgBody: { RT: 8, O_Account: "ben" } }),
  ).toMatchObject({ MsgBody: { ReportType: 8, MsgKey: 9000, RemarkInfo: "" } });
});
