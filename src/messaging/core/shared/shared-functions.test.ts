/*
 * Checks four shared helpers: how a request is addressed, how mentions are joined, whose name a
 * group tip takes and which records count as equal. The request test swaps the channel for one
 * that keeps the packet, so it looks at the finished head and body without a connection. The other
 * tests call their function directly and look at its result or at the object it has changed.
 */
import { beforeEach, expect, test } from "vitest";

import type { GroupAtInfo } from "../../records.ts";
import { ChatCore } from "../client-hub.ts";
import { TYPES } from "../constants/public-types.ts";
import type { ProtocolData } from "../packets/packet.ts";
import type { ChatChannel } from "../connection/channel.ts";
import { buildAndSendPacket } from "./service-requests.ts";
import { isEqualIgnoringKeys } from "./equality.ts";
import { updateGroupAtInfo } from "./group-mentions.ts";
import { setGroupTipsUserInfo } from "./group-tip-author.ts";

const COMMUNITY = "@HDX#_club";
const TOPIC = `${COMMUNITY}@TOPIC#_news`;

let sent: ProtocolData;

beforeEach(() => {
  // The assignment is also the result, so the promise resolves with the packet while `sent` keeps
  // it for the assertions.
  const sendPacket = async (packet: ProtocolData) => (sent = packet);
  ChatCore.channel = { sendPacket } as unknown as ChatChannel;
});

// Each row holds the command, the group ID, the expected command and the body fields that differ
// from the input. For a topic, GroupId becomes the community's ID and the topic's own ID goes to
// TopicId. The last row shows that an "openim" command keeps its name even for a community.
test.each([
  ["group_open_http_svc.send_group_msg", "plain", "group_open_http_svc.send_group_msg", {}],
  [
    "group_open_http_svc.send_group_msg",
    COMMUNITY,
    "million_group_open_http_svc.send_group_msg",
    {},
  ],
  [
    "group_open_http_svc.send_group_msg",
    TOPIC,
    "million_group_open_http_svc.send_group_msg",
    { GroupId: COMMUNITY, TopicId: TOPIC },
  ],
  ["openim.modify_group_msg", COMMUNITY, "openim.modify_group_msg", {}],
] as const)("sends %s for %s as %s", async (servcmd, GroupId, expectedCommand, changes) => {
  await buildAndSendPacket({ servcmd, data: { GroupId } as never });
  expect(sent.head.servcmd).toBe(expectedCommand);
  expect(sent.body).toEqual({ GroupId, ...changes });
});

test("a community's two notices of one mention become one entry, a group's stay apart", () => {
  const { CONV_AT_ME, CONV_AT_ALL, CONV_AT_ALL_AT_ME } = TYPES;
  const mention = (groupID: string, groupAtType: number[]) => ({
    groupID,
    groupAtType,
    sequence: 5,
    from: "bob",
  });
  const inCommunity: GroupAtInfo[] = [];
  const inGroup: GroupAtInfo[] = [];
  // In the community the second notice finds the entry with sequence 5 and turns its type into the
  // combined one. The plain group skips that search, so the same sequence gives it two entries.
  for (const types of [[CONV_AT_ME], [CONV_AT_ALL]]) {
    updateGroupAtInfo(mention(COMMUNITY, types), inCommunity);
    updateGroupAtInfo(mention("plain", types), inGroup);
  }
  updateGroupAtInfo(mention("plain", [CONV_AT_ME, CONV_AT_ALL]), inGroup);
  expect(inCommunity.map((info) => info.atTypeArray)).toEqual([[CONV_AT_ALL_AT_ME]]);
  expect(inGroup.map((info) => info.atTypeArray)).toEqual([
    [CONV_AT_ME],
    [CONV_AT_ALL],
    [CONV_AT_ALL_AT_ME],
  ]);
});

test("a group tip carries the name of whom it is about", () => {
  const { JOINED, QUITTED } = TYPES.GROUP_TIPS_OPERATION_TYPE;
  const memberInfoList = [{ nick: "Ann", avatar: "a.png" }];
  const operatorInfo = { nick: "Bob" };
  const name = (tip: Parameters<typeof setGroupTipsUserInfo>[0]) => {
    const target = { nick: "before" };
    setGroupTipsUserInfo(tip, target);
    return target.nick;
  };
  expect(name({ operationType: JOINED, memberInfoList, operatorInfo })).toBe("Ann");
  // Quitting is not an operation on members, and a filled member list rules out the operator, so
  // the target stays untouched.
  expect(name({ operationType: QUITTED, memberInfoList, operatorInfo })).toBe("before");
  expect(name({ operationType: QUITTED, operatorInfo })).toBe("Bob");
});

test("compares records without the fields that don't matter", () => {
  const profile = { nick: "Ann", custom: [{ key: "a", value: 1 }], lastUpdatedTime: 1 };
  const same = { ...structuredClone(profile), lastUpdatedTime: 2 };
  expect(isEqualIgnoringKeys(profile, same, ["lastUpdatedTime"])).toBe(true);
  // The structured clone has its own nested array, so this changes one side only.
  same.custom[0].value = 2;
  expect(isEqualIgnoringKeys(profile, same, ["lastUpdatedTime"])).toBe(false);
  expect(isEqualIgnoringKeys(undefined, undefined, [])).toBe(false);
});
