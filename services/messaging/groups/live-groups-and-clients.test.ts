import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { enterPerson, type Person } from "../../testing/test-person.ts";
import { TestService } from "../../testing/test-service.ts";

let service: TestService;
let anna: Person;
let ben: Person;
let carl: Person;

beforeAll(async () => {
  service = await TestService.start();
  anna = await enterListener("annika");
  ben = await enterListener("benjamin");
  carl = await enterListener("carlotta");
});

afterAll(async () => {
  await Promise.all([anna, ben, carl].map(({ client }) => client.destroy()));
  await service.stop();
});

/** The late code of live groups has to come while the modules are still this person's. */
async function enterListener(name: string): Promise<Person> {
  const person = await enterPerson(service, name);
  await person.client.getGroupOnlineMemberCount("none");
  return person;
}

function hasNoGroups({ client }: Person): Promise<void> {
  return vi.waitFor(async () => {
    const { data } = await client.getGroupList();
    expect(data.groupList).toEqual([]);
  });
}

describe("a live group", () => {
  it("lets people look in, hear what is said, and keeps out whom its owner sends away", async () => {
    const { data } = await anna.client.createGroup({ name: "Concert", type: "AVChatRoom" });
    const { groupID } = data.group;
    const say = (person: Person, text: string) => {
      const target = { to: groupID, conversationType: "GROUP" };
      const message = person.client.createTextMessage({ ...target, payload: { text } });
      return person.client.sendMessage(message);
    };
    const heard = ({ received }: Person) =>
      received.flatMap(({ payload }) => (payload && "text" in payload ? [payload.text] : []));

    await expect(say(ben, "Too early")).rejects.toMatchObject({ code: 2101 });
    await anna.client.joinGroup({ groupID });
    await say(anna, "Welcome");
    await ben.client.joinGroup({ groupID });
    await carl.client.joinGroup({ groupID });
    expect(heard(ben)).toEqual(["Welcome"]);

    const { data: sent } = await say(ben, "Hello");
    await vi.waitFor(() => expect(heard(carl)).toEqual(["Welcome", "Hello"]));
    await vi.waitFor(() => expect(heard(anna)).toEqual(["Hello"]));
    expect(heard(ben)).toEqual(["Welcome"]);

    const revoked = vi.fn();
    carl.client.on("onMessageRevoked", revoked);
    await ben.client.revokeMessage(sent.message);
    await vi.waitFor(() =>
      expect(revoked.mock.calls[0]?.[0]).toMatchObject({ data: [{ ID: sent.message.ID }] }),
    );

    const members = await anna.client.getGroupMemberList({ groupID });
    expect(members.data.memberList.map(({ nick }) => nick)).toEqual([
      "annika",
      "benjamin",
      "carlotta",
    ]);
    const count = await anna.client.getGroupOnlineMemberCount(groupID);
    expect(count.data.memberCount).toBe(3);

    const removal = { groupID, userIDList: [carl.userID], duration: 60 };
    await anna.client.deleteGroupMember(removal);
    await hasNoGroups(carl);
    await expect(carl.client.joinGroup({ groupID })).rejects.toMatchObject({ code: 70117 });
    await expect(say(carl, "Let me in")).rejects.toMatchObject({ code: 2101 });
    await expect(
      ben.client.deleteGroupMember({ groupID, userIDList: [anna.userID], duration: 60 } as never),
    ).rejects.toMatchObject({ code: 70117 });

    await anna.client.dismissGroup(groupID);
    await hasNoGroups(ben);
  });
});
