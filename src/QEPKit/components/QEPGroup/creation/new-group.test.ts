/*
 * Checks what GroupCreation sends to the group service and what it does when joining fails. The
 * spies sit on the shared service instance, the same one that create fetches.
 */
import { expect, test, vi } from "vitest";

import { QEPGroupService } from "#chat-engine";

import { emptyGroupProfile, GroupCreation, ofType } from "./new-group.ts";

const groups = QEPGroupService.getInstance();

test("a live group that could not be joined is joined at the next try, not made again", async () => {
  const group = { groupID: "live", type: "AVChatRoom" };
  const create = vi.spyOn(groups, "createGroup").mockResolvedValue({ data: { group } } as never);
  // The first join fails and the second succeeds.
  const join = vi.spyOn(groups, "joinGroup").mockRejectedValueOnce(new Error("No connection"));
  join.mockResolvedValueOnce({} as never);
  const creation = new GroupCreation();
  const profile = { ...emptyGroupProfile(), ...ofType("AVChatRoom"), name: "Live" };

  await expect(creation.create(profile)).rejects.toThrow("No connection");
  // The very same object comes back, kept from the first try.
  expect(await creation.create(profile)).toBe(group);

  expect(create).toHaveBeenCalledOnce();
  expect(join).toHaveBeenLastCalledWith({ groupID: "live", applyMessage: "" });
});

// The form holds the ID "crew" both times, but for a community it must not be sent.
test.each([
  ["Private", { groupID: "crew" }],
  ["Community", {}],
])("a group of type %s is asked for with %j", async (type, expectedID) => {
  const create = vi
    .spyOn(groups, "createGroup")
    .mockResolvedValue({ data: { group: { type } } } as never);
  const profile = emptyGroupProfile([{ userID: "ben", nick: "Ben" }]);

  await new GroupCreation().create({ ...profile, ...ofType(type), name: "Crew", groupID: "crew" });

  // The avatar follows from the type, and of each member only the user ID is sent, without the
  // nick.
  expect(create).toHaveBeenLastCalledWith({
    ...expectedID,
    name: "Crew",
    type,
    avatar: `http://pictures.localhost/group-types/${type}.svg`,
    introduction: "",
    notification: "",
    memberList: [{ userID: "ben" }],
    isSupportTopic: false,
  });
});
