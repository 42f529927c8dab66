/*
 * Runs the searches for messages, people, groups and members through the clients of two people,
 * from sending to what a client hands back. The steps share one group and three messages, so the
 * later expectations build on the earlier calls.
 */
import { expect, test } from "vitest";

import { enterTogether } from "../../testing/test-person.ts";

const [ann, ben] = enterTogether("annika", "benjamin");

test("people find what they have written and read, each other, and groups", async () => {
  const { group } = (
    await ann.client.createGroup({
      name: "登山小组",
      type: "Public",
      memberList: [{ userID: ben.userID }],
    })
  ).data;
  const say = async (conversationType: string, to: string, text: string) => {
    const message = ann.client.createTextMessage({ to, conversationType, payload: { text } });
    await ann.client.sendMessage(message);
    return message.ID;
  };
  await say("C2C", ben.userID, "明天去登山吗");
  await say("C2C", ben.userID, "登山鞋别忘了");
  const inGroup = await say("GROUP", group.groupID, "周末登山，8点出发");

  // The group comes first because its message was sent last. Its single hit brings the message
  // along, while the two hits from ann come as a number only.
  const { data } = await ben.client.searchCloudMessages({ keywordList: ["登山"] });
  expect(data).toMatchObject({
    searchResultList: [
      { conversationID: `GROUP${group.groupID}`, messageCount: 1, messageList: [{ ID: inGroup }] },
      { conversationID: `C2C${ann.userID}`, messageCount: 2, messageList: [] },
    ],
  });
  // Naming the conversation is what brings out the messages themselves, newest first.
  const withAnn = { keywordList: ["登山"], conversationID: `C2C${ann.userID}` };
  const found = (await ben.client.searchCloudMessages(withAnn)).data.searchResultList[0];
  expect(found.messageList.map(({ payload, flow }) => [payload, flow])).toEqual([
    [{ text: "登山鞋别忘了" }, "in"],
    [{ text: "明天去登山吗" }, "in"],
  ]);

  // Part of a name is enough, for users as well as for members of a group.
  const keywordList = ["annik"];
  const users = (await ben.client.searchCloudUsers({ keywordList })).data.searchResultList;
  expect(users).toMatchObject([{ userID: ann.userID, nick: "annika" }]);
  const groups = (await ben.client.searchCloudGroups({ keywordList: ["小组"] })).data;
  expect(groups.searchResultList).toMatchObject([
    { groupID: group.groupID, memberCount: 2, ownerID: ann.userID },
  ]);
  const members = (await ben.client.searchCloudGroupMembers({ keywordList })).data;
  expect(members.searchResultList).toMatchObject([{ memberList: [{ userID: ann.userID }] }]);
});
