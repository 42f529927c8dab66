/*
 * Checks the group commands by their raw requests and answers, without a client between. Each test
 * gets a new messaging setup with five users; only the message counter runs on. Tests send
 * commands as one of the users through ask, which returns the answer, its code and a short form of
 * the group tips and notices pushed to others. Groups made with create belong to anna, and
 * membersOf reads the result back.
 */
import {
  ErrorCode,
  type CommandName,
  type CommandRequest,
  type GroupType,
} from "#messaging/protocol";
import { beforeEach, describe, expect, it } from "vitest";
import {
  createTestMessaging,
  textElement,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

const { NOT_ALLOWED, UNKNOWN_GROUP, SENDER_MUTED, JOINING_DISABLED } = ErrorCode;

let messaging: TestMessaging;
/**
 * Isn't reset between tests, so no two messages sent by say share a number.
 */
let count = 0;

beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl", "dora", "emil");
});

/** Answers the code, and who was told what: tips as "tip 1", notices as "notice 7". */
function ask<Name extends CommandName>(userId: string, name: Name, body: CommandRequest<Name>) {
  const { answer, pushes } = messaging.ask(userId, name, body);
  const news = pushes.flatMap(({ to, item }) => {
    // Other pushes, such as ordinary messages, yield an empty list, which flatMap drops.
    if (!("GroupTips" in item)) return [];
    const body = item.GroupTips[0] as { MsgBody?: { OpType?: number; ReportType?: number } };
    const { OpType, ReportType } = body.MsgBody ?? {};
    // A body with OpType 1 sent to ben becomes "ben: tip 1"; one without OpType but with
    // ReportType 7 becomes "ben: notice 7".
    return `${to}: ${OpType ? `tip ${OpType}` : `notice ${ReportType}`}`;
  });
  return { answer, code: answer.ErrorCode, news };
}

/**
 * Anna is always the founder. Invited members who can't be taken in raise no error here, so a test
 * that depends on them has to look at membersOf.
 */
function create(type: GroupType, ...members: string[]): string {
  const { answer } = messaging.ask("anna", "group_open_http_svc.create_group", {
    Name: "Team",
    Type: type,
    MemberList: members.map((Member_Account) => ({ Member_Account })),
  });
  return answer.GroupId;
}

/**
 * Returns the code alone, 0 for success. Random is evaluated first and raises the counter, so
 * ClientSeq gets the same number: 1 and 1, then 2 and 2.
 */
function say(userId: string, GroupId: string): number {
  return messaging.ask(userId, "group_open_http_svc.send_group_msg", {
    From_Account: userId,
    GroupId,
    Random: ++count,
    ClientSeq: count,
    MsgClientTime: 1_700_000_000,
    MsgBody: [textElement("Hello")],
  }).answer.ErrorCode;
}

/**
 * With this setting a friend_add that names the user makes the friendship at once, with no request
 * to be answered.
 */
function allowAnyFriend(userId: string): void {
  const ProfileItem = [{ tag: "Tag_Profile_IM_AllowType", value: "AllowType_Type_AllowAny" }];
  ask(userId, "profile.portrait_set", { From_Account: userId, ProfileItem });
}

/**
 * Asks as anna, who is in each group that is looked at this way. Entries read like "ben Member".
 */
function membersOf(GroupId: string) {
  const request = { GroupId, Limit: 100, Offset: 0 };
  const { answer } = messaging.ask("anna", "group_open_http_svc.get_group_member_info", request);
  return answer.MemberList!.map(({ Member_Account, Role }) => `${Member_Account} ${Role}`);
}

describe("groups", () => {
  it("are created with their first members, who find them in their lists", () => {
    // An unknown account doesn't stop the creation; it is left out, so MemberNum is 2 below. The
    // odd key shows that custom fields are kept as list entries: set on a plain object,
    // "__proto__" would be lost instead of stored.
    const { answer, news } = ask("anna", "group_open_http_svc.create_group", {
      Name: "Team",
      Type: "Public",
      MemberList: [{ Member_Account: "ben" }, { Member_Account: "nobody" }],
      AppDefinedData: [{ Key: "__proto__", Value: "x" }],
    });
    expect(news).toEqual(["anna: notice 6", "ben: notice 7"]);

    const list = { Limit: 50, Offset: 0, Member_Account: "ben" };
    const joined = ask("ben", "group_open_http_svc.get_joined_group_list", list).answer;
    expect(joined).toMatchObject({
      TotalCount: 1,
      GroupIdList: [
        {
          GroupId: answer.GroupId,
          Name: "Team",
          Owner_Account: "anna",
          MemberNum: 2,
          ApplyJoinOption: "NeedPermission",
          AppDefinedData: [{ Key: "__proto__", Value: "x" }],
          SelfInfo: { Role: "Member" },
        },
      ],
    });
    // Communities are listed apart from other groups, so the same user has none there.
    const communities = { ...list, Type: "Community" as const };
    expect(
      ask("ben", "group_open_http_svc.get_joined_group_list", communities).answer,
    ).toMatchObject({ TotalCount: 0, GroupIdList: [] });
  });

  it("let people join by their option", () => {
    const open = create("ChatRoom");
    say("anna", open);
    const joined = ask("ben", "group_open_http_svc.apply_join_group", { GroupId: open });
    expect(joined.answer).toMatchObject({ JoinedStatus: "JoinedSuccess" });
    // From the notice the newcomer knows the group that he hears the tip of.
    expect(joined.news).toEqual(["ben: notice 2", "anna: tip 1", "ben: tip 1"]);

    // A private group refuses applications outright; nothing is left waiting for its owner.
    const invited = create("Private");
    const refused = ask("ben", "group_open_http_svc.apply_join_group", { GroupId: invited });
    expect(refused.code).toBe(JOINING_DISABLED);
  });

  it("ask an owner or admin about applications, once", () => {
    // Ben is in the group as a plain member to show that he hears nothing of the application.
    const GroupId = create("Public", "ben");
    const apply = (ApplyMsg: string) =>
      ask("carl", "group_open_http_svc.apply_join_group", { GroupId, ApplyMsg });
    expect(apply("Hello").news).toEqual(["anna: notice 1"]);
    // Applying again replaces the text of the waiting application, as the list shows below, but
    // doesn't notify the owner a second time.
    const applied = apply("It's me");
    expect(applied.answer).toMatchObject({ JoinedStatus: "WaitAdminApproval" });
    expect(applied.news).toEqual([]);

    const open = { StartTime: 0, Limit: 20 };
    const [application] = ask("anna", "group_open_http_svc.get_pendency", {
      ...open,
      Handle_Account: "anna",
    }).answer.PendencyList;
    expect(application).toMatchObject({ From_Account: "carl", ApplyInviteMsg: "It's me" });
    expect(
      ask("ben", "group_open_http_svc.get_pendency", { ...open, Handle_Account: "ben" }).answer
        .PendencyList,
    ).toEqual([]);

    // AddTime and Authentication are taken from the listed application; the decision has to carry
    // both back.
    const agreement = {
      GroupId,
      HandleMsg: "Agree" as const,
      Applicant_Account: "carl",
      MsgKey: application.AddTime,
      Authentication: application.Authentication,
    };
    const decide = "group_open_http_svc.handle_apply_join_group";
    // The refused attempt comes first and must leave the application open, or anna's agreement
    // with the same request would find nothing.
    expect(ask("ben", decide, agreement).code).toBe(NOT_ALLOWED);
    // As with an open group, the newcomer gets his notice before the tip about himself.
    expect(ask("anna", decide, agreement).news).toEqual([
      "carl: notice 2",
      "anna: tip 1",
      "ben: tip 1",
      "carl: tip 1",
    ]);
    // A decision uses the application up, so the same agreement can't be given twice.
    expect(ask("anna", decide, agreement).code).toBe(ErrorCode.APPLICATION_NOT_FOUND);
    expect(membersOf(GroupId)).toContain("carl Member");

    // Dora is added directly while her application waits. That has to settle it, or anna would be
    // asked about somebody who is in already.
    ask("dora", "group_open_http_svc.apply_join_group", { GroupId });
    const MemberList = [{ Member_Account: "dora" }];
    ask("anna", "group_open_http_svc.add_group_member", { GroupId, MemberList });
    const left = ask("anna", "group_open_http_svc.get_pendency", {
      ...open,
      Handle_Account: "anna",
    });
    expect(left.answer.PendencyList).toEqual([]);
  });

  it("ask nothing anew of a candidate who applies and is invited in turn", () => {
    const GroupId = create("Public", "ben");
    // With this option an invitation by a plain member waits for the owner like an application.
    const settings = { GroupId, InviteJoinOption: "NeedPermission" as const };
    ask("anna", "group_open_http_svc.modify_group_base_info", settings);
    const invite = { GroupId, MemberList: [{ Member_Account: "carl" }] };
    const applicants = () => {
      const open = { StartTime: 0, Limit: 20, Handle_Account: "anna" };
      const { answer } = ask("anna", "group_open_http_svc.get_pendency", open);
      // For an invitation From_Account is the inviter, for an application the candidate himself,
      // so the name tells which of the two is waiting.
      return answer.PendencyList.map(({ From_Account }) => From_Account);
    };

    // One entry waits per candidate. Ben's invitation puts "ben" there and tells anna; carl's own
    // application takes its place without news; ben's second invitation changes nothing, so "carl"
    // stays.
    expect(ask("ben", "group_open_http_svc.add_group_member", invite).news).toHaveLength(1);
    expect(applicants()).toEqual(["ben"]);
    expect(ask("carl", "group_open_http_svc.apply_join_group", { GroupId }).news).toEqual([]);
    expect(ask("ben", "group_open_http_svc.add_group_member", invite).news).toEqual([]);
    expect(applicants()).toEqual(["carl"]);
  });

  it("let somebody else invite a candidate who lets the first inviter add him to nothing", () => {
    const GroupId = create("Public", "ben", "dora");
    const settings = { GroupId, InviteJoinOption: "NeedPermission" as const };
    ask("anna", "group_open_http_svc.modify_group_base_info", settings);
    const invite = { GroupId, MemberList: [{ Member_Account: "carl" }] };
    ask("ben", "group_open_http_svc.add_group_member", invite);
    // The block comes after ben's invitation, which can't bring carl in any more. It must not keep
    // dora's from taking its place, so exactly one entry is left, and it is hers.
    ask("carl", "sns.black_list_add", { From_Account: "carl", To_Account: ["ben"] });
    ask("dora", "group_open_http_svc.add_group_member", invite);

    const open = { StartTime: 0, Limit: 20, Handle_Account: "anna" };
    const { answer } = ask("anna", "group_open_http_svc.get_pendency", open);
    expect(answer.PendencyList).toMatchObject([{ From_Account: "dora", To_Account: "carl" }]);
  });

  it("tell no manager of applicants whom he has blocked", () => {
    const GroupId = create("Public", "ben");
    // Makes ben a second manager, so that somebody is left to tell when anna isn't.
    const admin = { GroupId, Member_Account: "ben", Role: "Admin" as const };
    ask("anna", "group_open_http_svc.modify_group_member_info", admin);
    ask("anna", "sns.black_list_add", { From_Account: "anna", To_Account: ["carl"] });
    const request = { GroupId, ApplyMsg: "An insult" };
    expect(ask("carl", "group_open_http_svc.apply_join_group", request).news).toEqual([
      "ben: notice 1",
    ]);
    // The application exists all the same: it is hidden only from the manager who blocked the
    // applicant, hence 0 for anna and 1 for ben.
    const waiting = ["anna", "ben"].map((Handle_Account) => {
      const open = { StartTime: 0, Limit: 20, Handle_Account };
      return ask(Handle_Account, "group_open_http_svc.get_pendency", open).answer.PendencyList;
    });
    expect(waiting.map((list) => list.length)).toEqual([0, 1]);
  });

  it("hold the rights of each role", () => {
    const GroupId = create("Public", "ben", "carl", "dora");
    const change = "group_open_http_svc.modify_group_member_info";
    const remove = "group_open_http_svc.delete_group_member";
    const makeAdmin = { GroupId, Member_Account: "ben", Role: "Admin" as const };
    // Ben can't promote himself; the same request works when the owner sends it.
    expect(ask("ben", change, makeAdmin).code).toBe(NOT_ALLOWED);
    expect(ask("anna", change, makeAdmin).news).toContain("ben: notice 9");

    // The order matters, as the cases share one group and build on each other. Ben is an admin
    // from the step above; his removal of dora and his mute of carl are what the last two checks
    // rely on. Carl's own attempt to unmute himself has to fail for that mute to last.
    const cases = [
      ["carl", "removes", remove, { GroupId, MemberToDel_Account: ["dora"] }, NOT_ALLOWED],
      ["ben", "removes the owner", remove, { GroupId, MemberToDel_Account: ["anna"] }, NOT_ALLOWED],
      ["ben", "removes", remove, { GroupId, MemberToDel_Account: ["dora"] }, 0],
      ["ben", "mutes", change, { GroupId, Member_Account: "carl", ShutUpTime: 60 }, 0],
      ["carl", "unmutes", change, { GroupId, Member_Account: "carl", ShutUpTime: 0 }, NOT_ALLOWED],
      ["carl", "names", change, { GroupId, Member_Account: "carl", NameCard: "C" }, 0],
      ["carl", "renames", "modify_group_base_info", { GroupId, Name: "Mine" }, NOT_ALLOWED],
      ["emil", "renames", "modify_group_base_info", { GroupId, Name: "Mine" }, UNKNOWN_GROUP],
      ["ben", "dismisses", "destroy_group", { GroupId }, NOT_ALLOWED],
      ["anna", "leaves", "quit_group", { GroupId }, NOT_ALLOWED],
    ] as const;
    for (const [userId, deed, name, request, code] of cases) {
      // Names without a dot are short forms and get the service's prefix; the two constants above
      // are complete already.
      const command = name.includes(".") ? name : `group_open_http_svc.${name}`;
      // User and deed are compared along with the code only so that a failure names its case.
      expect([userId, deed, ask(userId, command as CommandName, request as never).code]).toEqual([
        userId,
        deed,
        code,
      ]);
    }
    expect(say("carl", GroupId)).toBe(SENDER_MUTED);
    // Who has been removed gets the same answer as somebody who was never in, like emil above.
    expect(say("dora", GroupId)).toBe(UNKNOWN_GROUP);
  });

  it("have a role for the application's own use only in communities", () => {
    // Anna owns both groups, so a refusal can only come from the type of the group.
    const giveRole = (GroupId: string) =>
      ask("anna", "group_open_http_svc.modify_group_member_info", {
        GroupId,
        Member_Account: "ben",
        Role: "Custom",
      }).code;
    const community = create("Community", "ben");
    expect(giveRole(community)).toBe(0);
    expect(membersOf(community)).toContain("ben Custom");
    // In a public group the request itself counts as wrong, which is another code than for a
    // missing right.
    expect(giveRole(create("Public", "ben"))).toBe(ErrorCode.BAD_REQUEST);
  });

  it("take nobody in who has deleted the inviter as a friend", () => {
    // Ben must let anybody befriend him, or there would be no friendship that he could delete.
    allowAnyFriend("ben");
    const AddFriendItem = [{ To_Account: "ben", AddSource: "AddSource_Type_Web" }];
    ask("anna", "sns.friend_add", { From_Account: "anna", AddFriendItem });
    expect(membersOf(create("Private", "ben"))).toContain("ben Member");
    ask("ben", "sns.friend_delete", { From_Account: "ben", To_Account: ["anna"] });
    // The group is still created, just without ben. Being no friend isn't the obstacle, since
    // other tests put ben into private groups of a stranger; having deleted the friend is.
    expect(membersOf(create("Private", "ben"))).toEqual(["anna Owner"]);
  });

  it("take nobody in who has blocked the inviter", () => {
    const block = { From_Account: "ben", To_Account: ["anna"] };
    const invite = (userId: string, GroupId: string) => {
      const request = { GroupId, MemberList: [{ Member_Account: "ben" }] };
      // The results seen here are 1 for somebody taken in, 3 for an invitation that waits for
      // approval and 0 for one that failed.
      return ask(userId, "group_open_http_svc.add_group_member", request).answer.MemberList;
    };
    // Anna has invited him before he blocks her, and the owner agrees after it.
    const ofCarl = create("Public", "carl");
    const handOver = { GroupId: ofCarl, NewOwner_Account: "carl" };
    const settings = { GroupId: ofCarl, InviteJoinOption: "NeedPermission" as const };
    // Anna changes the option while she is still the owner; after the hand-over she is a plain
    // member and would be refused.
    ask("anna", "group_open_http_svc.modify_group_base_info", settings);
    ask("anna", "group_open_http_svc.change_group_owner", handOver);
    expect(invite("anna", ofCarl)).toMatchObject([{ Result: 3 }]);
    ask("ben", "sns.black_list_add", block);
    const open = { StartTime: 0, Limit: 20, Handle_Account: "carl" };
    // The invitation is still in carl's list after the block, so the refusal below comes from
    // deciding, not from a missing entry.
    const [invitation] = ask("carl", "group_open_http_svc.get_pendency", open).answer.PendencyList;
    const agreement = {
      GroupId: ofCarl,
      HandleMsg: "Agree" as const,
      Invited_Account: "ben",
      MsgKey: invitation.AddTime,
      Authentication: invitation.Authentication,
    };
    const decide = "group_open_http_svc.handle_invite_join_permission_group";
    // Agreeing checks ben's block anew and answers as if the invitation were gone, so an old
    // invitation can't get round a later block.
    expect(ask("carl", decide, agreement).code).toBe(ErrorCode.APPLICATION_NOT_FOUND);

    // Only ben is left out of the new group; the others on the same list get in.
    const ofAnna = create("Private", "ben", "dora");
    expect(membersOf(ofAnna)).toEqual(["anna Owner", "dora Member"]);
    expect(invite("anna", ofAnna)).toMatchObject([{ Result: 0 }]);
    // The block is against anna alone, so dora may bring him into the very group that anna can't.
    expect(invite("dora", ofAnna)).toMatchObject([{ Result: 1 }]);
  });

  it("of strangers fill half of somebody's places", () => {
    messaging.database.change(() => {
      // Anna is no friend of ben's, so these 500 use up the places that strangers may fill. This
      // count is the loop's own and leaves the message counter as it is.
      for (let count = 0; count < 500; count++) create("Private", "ben");
    });
    const request = { Name: "Team", Type: "ChatRoom", MemberList: [{ Member_Account: "ben" }] };
    // Each call founds another group with ben invited. The cast is needed because Type in the
    // request above is a plain string to the compiler.
    const found = (userId: string) =>
      ask(userId, "group_open_http_svc.create_group", request as never).answer;
    expect(found("carl").OverJoinedGroupLimit_Account).toEqual(["ben"]);

    const { GroupId } = found("dora");
    // The limit holds for what strangers do to ben, not for his own choice: he can still join the
    // group that he couldn't be put into.
    expect(ask("ben", "group_open_http_svc.apply_join_group", { GroupId }).code).toBe(0);
    const friend = { To_Account: "emil", AddSource: "AddSource_Type_Web" };
    allowAnyFriend("emil");
    // Emil is a friend by the time he founds his group, so ben isn't counted as over the limit
    // there.
    ask("ben", "sns.friend_add", { From_Account: "ben", AddFriendItem: [friend] });
    expect(found("emil").OverJoinedGroupLimit_Account).toEqual([]);
  });

  it("keep somebody muted who leaves and comes back, until an owner or admin ends it", () => {
    const GroupId = create("ChatRoom", "ben");
    const mute = (ShutUpTime: number) =>
      ask("anna", "group_open_http_svc.modify_group_member_info", {
        GroupId,
        Member_Account: "ben",
        ShutUpTime,
      });
    // Works without anybody's consent because a chat room lets people in at once.
    const comeBack = () => {
      ask("ben", "group_open_http_svc.quit_group", { GroupId });
      ask("ben", "group_open_http_svc.apply_join_group", { GroupId });
    };
    mute(60);
    comeBack();
    // The second round matters: the mute is handed to the member on his first return and has to be
    // stored again when he leaves once more.
    comeBack();
    expect(say("ben", GroupId)).toBe(SENDER_MUTED);

    // Ending the mute must also keep an older one from coming back with the next return, hence
    // another round before he speaks.
    mute(0);
    comeBack();
    expect(say("ben", GroupId)).toBe(0);
  });

  it("pass to a new owner, who alone may end them", () => {
    const GroupId = create("Public", "ben");
    const handOver = { GroupId, NewOwner_Account: "ben" };
    expect(ask("anna", "group_open_http_svc.change_group_owner", handOver).news).toEqual([
      "anna: tip 6",
      "ben: tip 6",
    ]);
    // The old owner stays as a plain member, which is why her attempt to end the group fails next.
    expect(membersOf(GroupId)).toEqual(["anna Member", "ben Owner"]);
    expect(ask("anna", "group_open_http_svc.destroy_group", { GroupId }).code).toBe(NOT_ALLOWED);
    expect(ask("ben", "group_open_http_svc.destroy_group", { GroupId }).news).toEqual([
      "anna: notice 5",
      "ben: notice 5",
    ]);
    expect(say("anna", GroupId)).toBe(UNKNOWN_GROUP);
  });

  it("of friends go on without their owner, and end with the last member", () => {
    const GroupId = create("Private", "ben");
    const leave = "group_open_http_svc.quit_group";
    // Ownership passes first, so anna is still there to hear tip 6; then she gets the notice that
    // she is out, and ben the tip that she left. In a public group the owner's quitting is refused
    // instead.
    expect(ask("anna", leave, { GroupId }).news).toEqual([
      "anna: tip 6",
      "ben: tip 6",
      "anna: notice 8",
      "ben: tip 2",
    ]);
    // Ben is the owner by now, but with nobody left to inherit, the group goes with him.
    expect(ask("ben", leave, { GroupId }).code).toBe(0);
    const info = { GroupIdList: [GroupId] };
    // The command succeeds as a whole and reports the missing group in that group's own entry.
    expect(ask("ben", "group_open_http_svc.get_group_public_info", info).answer).toMatchObject({
      GroupInfo: [{ ErrorCode: UNKNOWN_GROUP }],
    });
  });
});
