/*
 * Tests friend requests, friend lists, groups, profiles and the blacklist from outside, by sending
 * commands as a user and checking the answers and pushes. Each test gets a fresh messaging with
 * anna, ben and carl, who all let themselves be added at once; a test about waiting or refusal
 * changes that first. The helpers wrap one command each, and `newsIn` shortens pushes to lines of
 * text, so that a test can compare who hears what, and in which order.
 */
import {
  AllowType,
  ErrorCode,
  FriendResponse,
  type FriendAddType,
  type FriendChange,
  type PushItem,
} from "#messaging/protocol";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { createTestMessaging, type TestMessaging } from "../../testing/test-messaging.ts";

let messaging: TestMessaging;
beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl");
  // A known starting point: a test that needs a different setting calls `allow` again, and the
  // later value holds.
  for (const userId of ["anna", "ben", "carl"]) allow(userId, AllowType.ALLOW_TYPE_ALLOW_ANY);
});

/**
 * Sets how others may add this user, through the same command that a client sends.
 */
function allow(userId: string, value: AllowType) {
  const ProfileItem = [{ tag: "Tag_Profile_IM_AllowType", value }];
  messaging.ask(userId, "profile.portrait_set", { From_Account: userId, ProfileItem });
}

/**
 * Source, wording and remark are fixed, and later expectations count on "Hi" and "B". Without
 * `AddType` the server's default applies, which is a friendship of both sides.
 */
function add(from: string, to: string, AddType?: FriendAddType) {
  const { answer, pushes } = messaging.ask(from, "sns.friend_add", {
    From_Account: from,
    AddFriendItem: [
      { To_Account: to, AddSource: "AddSource_Type_Web", AddWording: "Hi", Remark: "B" },
    ],
    AddType,
  });
  return { code: answer.ResultItem[0].ResultCode, news: newsIn(pushes) };
}

/**
 * Here `from` is the one who was asked and `to` the applicant, the reverse of the `add` before it.
 */
function respond(from: string, to: string, ResponseAction: FriendResponse) {
  const ResponseFriendItem = [{ To_Account: to, ResponseAction }];
  const request = { From_Account: from, ResponseFriendItem };
  const { answer, pushes } = messaging.ask(from, "sns.friend_response", request);
  return { code: answer.ResultItem[0].ResultCode, news: newsIn(pushes) };
}

/** "ben FriendAdd_Account anna": who hears of which change about whom. */
function newsIn(pushes: readonly { to: string; item: PushItem }[]): string[] {
  return pushes.map(({ to, item }) => {
    // Looks at the first change of a push only; the pushes compared here carry one each.
    const [change] = (item as { FriendListMod: [FriendChange] }).FriendListMod;
    // `From_Account` says who caused the change and is passed over, so the kind is the first other
    // field. A push to ben with `PendencyAdd` about anna becomes "ben PendencyAdd anna".
    const [kind, value] = Object.entries(change).find(([field]) => field !== "From_Account")!;
    // Most kinds list plain ids, but `PendencyAdd` lists records, from which the id has to be
    // taken.
    const [first] = [value].flat() as (string | { PendencyAdd_Account: string })[];
    return `${to} ${kind} ${typeof first === "object" ? first.PendencyAdd_Account : first}`;
  });
}

/**
 * The relation as `userId` sees it: A is `userId` and B is `otherId`, so "AWithB" means that only
 * `userId` has the other on the list.
 */
function relation(userId: string, otherId: string) {
  const request = { From_Account: userId, To_Account: [otherId] };
  return messaging.ask(userId, "sns.friend_check", request).answer.InfoItem[0].Relation;
}

function requestsOf(userId: string) {
  return messaging.ask(userId, "sns.pendency_get", { From_Account: userId }).answer;
}

/**
 * Turns the lists of friends and tags into records, so that a test can write
 * `friendsOf("anna").ben` and name the tag it wants.
 */
function friendsOf(userId: string) {
  const { UserDataItem } = messaging.ask(userId, "sns.friend_get", { From_Account: userId }).answer;
  return Object.fromEntries(
    UserDataItem.map(({ To_Account, ValueItem }) => [
      To_Account,
      Object.fromEntries(ValueItem.map(({ Tag, Value }) => [Tag, Value])),
    ]),
  );
}

describe("making friends", () => {
  it("takes one step when the other allows it", () => {
    const { code, news } = add("anna", "ben");
    expect(code).toBe(0);
    // The caller's list is filled first, which gives the pushes this order.
    expect(news).toEqual(["anna FriendAdd_Account ben", "ben FriendAdd_Account anna"]);
    expect(relation("anna", "ben")).toBe("Relation_Type_BothWay");
    // The remark is on anna's side, because she gave it when adding ben.
    expect(friendsOf("anna")).toMatchObject({
      ben: { Tag_SNS_IM_Remark: "B", Tag_Profile_IM_Nick: "Nick of ben" },
    });
    // Adding a friend once more succeeds but changes nothing, so nobody is told again.
    expect(add("anna", "ben")).toEqual({ code: 0, news: [] });
  });

  it("can be one-sided", () => {
    add("anna", "ben", "Add_Type_Single");
    // One entry on anna's list looks different from each end: she has ben, while ben is merely had
    // by her.
    expect(relation("anna", "ben")).toBe("Relation_Type_AWithB");
    expect(relation("ben", "anna")).toBe("Relation_Type_BWithA");
  });

  it("is not asked for anew by a repeated request", () => {
    allow("ben", AllowType.ALLOW_TYPE_NEED_CONFIRM);
    add("anna", "ben");
    // Rounded up so that the time isn't earlier than the request just made, which would leave that
    // one unread.
    const LatestPendencyTimeStamp = Math.ceil(Date.now() / 1000);
    const read = { From_Account: "ben", LatestPendencyTimeStamp };
    // The clock moves on a minute for two reasons. The server cuts a reported time down to its own
    // present, which now lies later, so the value is kept whole. And the repeated request comes
    // after the read time, so it would count as unread if it took a new date.
    vi.useFakeTimers({ now: Date.now() + 60_000 });
    messaging.ask("ben", "sns.pendency_report", read);
    add("anna", "ben");
    // Puts the real clock back, as the tests after this one share it.
    vi.useRealTimers();
    expect(requestsOf("ben").UnreadPendencyCount).toBe(0);
  });

  // Each row holds the answer, the relation that anna then has to ben, and the pushes expected
  // before those about the removed request.
  it.each([
    [
      FriendResponse.SNS_APPLICATION_AGREE_AND_ADD,
      "Relation_Type_BothWay",
      ["anna FriendAdd_Account ben", "ben FriendAdd_Account anna"],
    ],
    [FriendResponse.SNS_APPLICATION_AGREE, "Relation_Type_AWithB", ["anna FriendAdd_Account ben"]],
    [FriendResponse.SNS_APPLICATION_REJECT, "Relation_Type_None", []],
  ])("waits for the other's answer: %s", (response, expected, added) => {
    allow("ben", AllowType.ALLOW_TYPE_NEED_CONFIRM);
    const request = add("anna", "ben");
    expect(request.code).toBe(ErrorCode.FRIEND_REQUEST_WAITS);
    // The one who is asked hears first, then the applicant, whose other clients have to show the
    // request too.
    expect(request.news).toEqual(["ben PendencyAdd anna", "anna PendencyAdd ben"]);
    // The repeated request replaces the first, so there are no pushes and the unread count below
    // stays at 1.
    expect(add("anna", "ben").news).toEqual([]);
    expect(requestsOf("ben")).toMatchObject({
      UnreadPendencyCount: 1,
      PendencyItem: [
        { To_Account: "anna", AddWording: "Hi", PendencyType: "Pendency_Type_ComeIn" },
      ],
    });
    expect(requestsOf("anna").PendencyItem).toMatchObject([
      { To_Account: "ben", PendencyType: "Pendency_Type_SendOut" },
    ]);

    // Whatever the answer, both sides are told that the request is gone, the one who answers
    // first.
    expect(respond("ben", "anna", response)).toEqual({
      code: 0,
      news: [...added, "ben FrienPencydDel_Account anna", "anna FrienPencydDel_Account ben"],
    });
    expect(relation("anna", "ben")).toBe(expected);
    expect(requestsOf("ben").PendencyItem).toEqual([]);
    // The first answer removed the rows, so a second one finds nothing to answer, even after a
    // refusal.
    expect(respond("ben", "anna", response).code).toBe(ErrorCode.FRIEND_REQUEST_NOT_FOUND);
  });

  it("asks somebody once who is named again and again", () => {
    allow("ben", AllowType.ALLOW_TYPE_NEED_CONFIRM);
    // Three entries for the same person in one command, which differ only in their wording.
    const AddFriendItem = ["Hi", "Hello?", "Hello!"].map((AddWording) => ({
      To_Account: "ben",
      AddWording,
    }));
    const request = { From_Account: "anna", AddFriendItem };
    const { answer, pushes } = messaging.ask("anna", "sns.friend_add", request as never);
    expect(answer.ResultItem).toHaveLength(1);
    // One push for each side. Handled singly, the entries would also give more than one result.
    expect(pushes).toHaveLength(2);
  });

  it("ends both requests when the two have asked each other", () => {
    // Both must want to be asked; otherwise ben's own request would make the friendship at once
    // and leave nothing to answer.
    for (const userId of ["anna", "ben"]) allow(userId, AllowType.ALLOW_TYPE_NEED_CONFIRM);
    add("anna", "ben");
    add("ben", "anna");

    // Ben answers anna's request, and his own to her has to vanish with it, since agreeing and
    // adding leaves nothing more to ask.
    respond("ben", "anna", FriendResponse.SNS_APPLICATION_AGREE_AND_ADD);

    expect(relation("anna", "ben")).toBe("Relation_Type_BothWay");
    expect([...requestsOf("anna").PendencyItem, ...requestsOf("ben").PendencyItem]).toEqual([]);
  });

  // The first text of each row completes the test's title, and the code is what ben is told when
  // he tries to agree. As he is the caller, a block by anna is one "by other".
  it.each<[string, () => void, ErrorCode]>([
    ["the applicant has blocked", () => block("anna", "ben"), ErrorCode.BLOCKED_BY_OTHER],
    ["has blocked the applicant", () => block("ben", "anna"), ErrorCode.BLOCKED_BY_ONESELF],
    [
      "hears from an account cancelled since",
      () =>
        messaging.database.execute("INSERT INTO accounts (user_id, created_at) VALUES ('anna', 1)"),
      ErrorCode.FRIEND_REQUEST_DENIED,
    ],
  ])("can't be agreed to by one who %s, but refused", (_case, change, code) => {
    allow("ben", AllowType.ALLOW_TYPE_NEED_CONFIRM);
    add("anna", "ben");
    // Comes after the request on purpose: with a block already in place, `add` would be refused
    // and there would be no request to answer.
    change();
    // A failed agreement pushes nothing and leaves the request where it was.
    expect(respond("ben", "anna", FriendResponse.SNS_APPLICATION_AGREE_AND_ADD)).toEqual({
      code,
      news: [],
    });
    expect(relation("anna", "ben")).toBe("Relation_Type_None");
    // Refusing still works, which shows both that the request survived and that a refusal isn't
    // held up by the block or the missing account.
    expect(respond("ben", "anna", FriendResponse.SNS_APPLICATION_REJECT).code).toBe(0);
  });

  // Each row holds a name, the person asked, a preparation and the code expected. The caller is
  // anna throughout, so her own block answers "by oneself" and ben's "by other".
  it.each([
    ["oneself", "anna", () => {}, ErrorCode.FRIEND_REQUEST_TO_ONESELF],
    ["an unknown user", "nobody", () => {}, ErrorCode.UNKNOWN_USER],
    [
      "somebody who wants nobody",
      "ben",
      () => allow("ben", AllowType.ALLOW_TYPE_DENY_ANY),
      ErrorCode.FRIEND_REQUEST_DENIED,
    ],
    [
      "somebody who blocked the user",
      "ben",
      () => block("ben", "anna"),
      ErrorCode.BLOCKED_BY_OTHER,
    ],
    [
      "somebody on the own blacklist",
      "ben",
      () => block("anna", "ben"),
      ErrorCode.BLOCKED_BY_ONESELF,
    ],
  ])("refuses %s", (_case, to, prepare, code) => {
    // Runs after `beforeEach`, so a stricter setting replaces the permissive one made there.
    prepare();
    expect(add("anna", to)).toEqual({ code, news: [] });
  });
});

describe("friends", () => {
  it("are removed from both lists, and from their groups", () => {
    add("anna", "ben");
    // One command creates the group and sorts people into it. Carl isn't a friend of anna, so he
    // fails alone while ben is sorted.
    const sorted = { From_Account: "anna", GroupName: ["Work"], To_Account: ["ben", "carl"] };
    const { ResultItem } = messaging.ask("anna", "sns.group_add", sorted).answer;
    expect(ResultItem.map(({ ResultCode }) => ResultCode)).toEqual([0, ErrorCode.FRIEND_NOT_FOUND]);
    expect(friendsOf("anna")).toMatchObject({ ben: { Tag_SNS_IM_Group: ["Work"] } });

    const request = { From_Account: "anna", To_Account: ["ben"] };
    const { pushes } = messaging.ask("anna", "sns.friend_delete", request);
    // No `DeleteType` is given, so both lists lose their entry, and each owner hears of it, the
    // caller first.
    expect(newsIn(pushes)).toEqual(["anna FriendDel_Account ben", "ben FriendDel_Account anna"]);
    expect([friendsOf("anna"), friendsOf("ben")]).toEqual([{}, {}]);
    const groups = messaging.ask("anna", "sns.group_get", { From_Account: "anna" }).answer;
    // The group outlives its last member and stays on the list, empty.
    expect(groups.ResultItem).toEqual([{ GroupName: "Work", To_Account: [], FriendNumber: 0 }]);
  });

  it("have a name and notes that the user gives them", () => {
    add("anna", "ben");
    // The remark replaces the "B" from `add`, and the custom tag shows that a note comes back
    // under the name it was saved with.
    const SnsItem = [
      { Tag: "Tag_SNS_IM_Remark", Value: "Benny" },
      { Tag: "Tag_SNS_Custom_Note", Value: "met in June" },
    ];
    const UpdateItem = [{ To_Account: "ben", SnsItem }];
    const { answer } = messaging.ask("anna", "sns.friend_update", {
      From_Account: "anna",
      UpdateItem,
    });
    expect(answer.ResultItem[0].ResultCode).toBe(0);
    expect(friendsOf("anna").ben).toMatchObject({
      Tag_SNS_IM_Remark: "Benny",
      Tag_SNS_Custom_Note: "met in June",
    });
  });

  // The rows break different rules: one text too long, a value in a list where a text belongs, and
  // notes that are too much together.
  it.each([
    ["a long note", [{ Tag: "Tag_SNS_Custom_Note", Value: "x".repeat(900_000) }]],
    ["a note that hides its length", [{ Tag: "Tag_SNS_Custom_Note", Value: ["x"] }]],
    [
      "many notes",
      Array.from({ length: 9 }, (_, number) => ({
        Tag: `Tag_SNS_Custom_${number}`,
        Value: "x".repeat(1000),
      })),
    ],
  ])("have no place for %s", (_case, SnsItem) => {
    add("anna", "ben");
    const UpdateItem = [{ To_Account: "ben", SnsItem }];
    const request = { From_Account: "anna", UpdateItem };
    const { answer } = messaging.ask("anna", "sns.friend_update", request);
    // The code stands on the answer as a whole, not on the entry for ben in `ResultItem`.
    expect(answer.ErrorCode).toBe(ErrorCode.BAD_REQUEST);
    // Matters for the row with nine notes: the first of them must not have been kept when the
    // request was refused.
    expect(Object.keys(friendsOf("anna").ben)).not.toContain("Tag_SNS_Custom_0");
  });

  it("are sorted into groups that can be renamed and deleted", () => {
    add("anna", "ben");
    const From_Account = "anna";
    const create = () =>
      messaging.ask("anna", "sns.group_add", { From_Account, GroupName: ["Work"] }).answer
        .ErrorCode;
    // The same name twice: the second attempt is refused and no second group appears.
    expect([create(), create()]).toEqual([0, ErrorCode.FRIEND_GROUP_EXISTS]);

    // `as const` keeps the exact text as the type; declared apart from the request, it would widen
    // to string.
    const UpdateGroupItem = [{ To_Account: "ben", UpdateType: "Update_Type_Add" as const }];
    const change = { From_Account, GroupOldName: "Work", UpdateGroupItem };
    expect(messaging.ask("anna", "sns.group_update", change).answer.ResultItem).toMatchObject([
      { To_Account: "ben", UpdateType: "Update_Type_Add", ResultCode: 0 },
    ]);
    // The same command renames a group when given a new name. Ben has to turn up under "Office"
    // without being sorted again.
    const rename = { From_Account, GroupOldName: "Work", GroupNewName: "Office" };
    messaging.ask("anna", "sns.group_update", rename);
    expect(friendsOf("anna")).toMatchObject({ ben: { Tag_SNS_IM_Group: ["Office"] } });

    messaging.ask("anna", "sns.group_delete", { From_Account, GroupName: ["Office"] });
    // Deleting a group takes away the sorting, not the friend.
    expect(friendsOf("anna")).toMatchObject({ ben: { Tag_SNS_IM_Group: [] } });
    const gone = messaging.ask("anna", "sns.group_delete", { From_Account, GroupName: ["Office"] });
    expect(gone.answer.ErrorCode).toBe(ErrorCode.FRIEND_GROUP_NOT_FOUND);
  });
});

describe("profiles", () => {
  it("tell friends and the user's other clients of a change", () => {
    // Adding goes both ways by default, so each has the other on the list when anna's profile
    // changes.
    add("ben", "anna");
    const ProfileItem = [
      { tag: "Tag_Profile_IM_Nick", value: "Ann" },
      { tag: "Tag_Profile_IM_BirthDay", value: 19_990_101 },
    ];
    const { pushes } = messaging.ask("anna", "profile.portrait_set", {
      From_Account: "anna",
      ProfileItem,
    });
    // Anna's own other clients come first, then ben. Carl is no friend of hers and hears nothing.
    expect(pushes.map(({ to }) => to)).toEqual(["anna", "ben"]);

    // "constructor" is a name that plain objects inherit, so a careless lookup by id would find
    // something for it. Like "nobody", it must be left out of the answer.
    const users = ["anna", "nobody", "constructor"].map((To_Account) => ({ To_Account }));
    const request = { From_Account: "ben", UserItem: users };
    const { UserProfileItem } = messaging.ask("ben", "profile.portrait_get_all", request).answer;
    expect(UserProfileItem.map(({ To_Account }) => To_Account)).toEqual(["anna"]);
    // Compares without regard to order and allows further tags besides these.
    expect(UserProfileItem[0].ProfileItem).toEqual(
      expect.arrayContaining([
        { Tag: "Tag_Profile_IM_Nick", Value: "Ann" },
        { Tag: "Tag_Profile_IM_Image", Value: "" },
        { Tag: "Tag_Profile_IM_BirthDay", Value: 19_990_101 },
      ]),
    );
    // A message sent after the change already carries the new name.
    expect(messaging.say("anna", "ben", "Hi").pushes[0].item).toMatchObject({
      C2cMsgArray: [{ From_AccountNick: "Ann" }],
    });
  });

  // The tag "__proto__" is checked because on a plain object it reaches the prototype instead of
  // naming an ordinary field.
  it.each([
    ["an unknown tag", { tag: "__proto__", value: "x" }],
    ["a record", { tag: "Tag_Profile_IM_Nick", value: {} }],
    ["an endless text", { tag: "Tag_Profile_IM_Nick", value: "x".repeat(100_000) }],
  ])("refuse %s", (_case, field) => {
    const request = { From_Account: "anna", ProfileItem: [field] } as never;
    const { answer } = messaging.ask("anna", "profile.portrait_set", request);
    expect(answer.ErrorCode).toBe(ErrorCode.BAD_REQUEST);
  });
});

describe("the blacklist", () => {
  it("keeps known users until they are taken off", () => {
    const { answer, pushes } = block("anna", "ben", "nobody", "anna");
    // An unknown user and the caller himself are passed over in silence: they get no result of
    // their own, and no push names them.
    expect(answer.ResultItem.map(({ To_Account }) => To_Account)).toEqual(["ben"]);
    expect(newsIn(pushes)).toEqual(["anna BlackListAdd_Account ben"]);
    // A function, because the list is read once while ben is on it and once after he is taken off.
    const blocked = () =>
      messaging.ask("anna", "sns.black_list_get", { From_Account: "anna" }).answer;
    expect(blocked()).toMatchObject({ StartIndex: 0, BlackListItem: [{ To_Account: "ben" }] });

    const request = { From_Account: "anna", To_Account: ["ben"] };
    const freed = messaging.ask("anna", "sns.black_list_delete", request);
    expect(newsIn(freed.pushes)).toEqual(["anna BlackListDel_Account ben"]);
    expect(blocked().BlackListItem).toEqual([]);
  });
});

/**
 * Takes several people at once and hands back answer and pushes together. As a declared function
 * it can be used by the tests above it.
 */
function block(userId: string, ...To_Account: string[]) {
  return messaging.ask(userId, "sns.black_list_add", { From_Account: userId, To_Account });
}
