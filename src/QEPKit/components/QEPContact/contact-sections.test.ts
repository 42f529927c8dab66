/*
 * Checks how entries are told apart within a section, and which contact stays selected after a
 * section has changed. The entries are built by the same placeInSection that the code under test
 * relies on, so they carry real keys. Nothing is mocked, as the functions work on plain values.
 */
import { expect, test } from "vitest";

import type { ContactRecord } from "./contact-record.ts";
import {
  findInOwnLists,
  placeInSection,
  refreshSelected,
  type ContactSection,
  type SectionKey,
} from "./contact-sections.ts";

/**
 * Shared by both requests below, which differ in their type and so in their direction.
 */
const applicant = { kind: "applicant", userID: "lin" } as const;
const asked = { ...applicant, type: "Pendency_Type_ComeIn", wording: "Hi" };
const askedBack = { ...applicant, type: "Pendency_Type_SendOut" };
const friend = { kind: "friend", userID: "lin" } as const;
/**
 * Has no renderKey, as it never went through a section. It can be matched by kind and ID only.
 */
const found = { kind: "stranger", userID: "lin" } as const;
const stranger = { kind: "stranger", userID: "zoe", nick: "Zoe" } as const;

/**
 * All sections get the same title, because the tested functions look at key and entries only.
 */
function section(key: SectionKey, ...entries: ContactRecord[]): ContactSection {
  return { key, title: "我的好友", entries: placeInSection(key, entries) };
}

test("two requests with the same person are two rows, and each stays the one that is selected", () => {
  const requests = section("friendApplicationList", asked, askedBack);
  const [first, second] = requests.entries;

  expect(first.renderKey).not.toBe(second.renderKey);
  // Both rows belong to "lin", so a match by ID alone would give the first. The type at the end of
  // the key singles out the second, and toBe demands that very object.
  expect(refreshSelected(second, "friendApplicationList", [requests])).toBe(second);
});

// Each row gives the selected contact, the section that changed, all sections after the change and
// the fields expected of the result; undefined means that nobody is selected. The accepted request
// has left its section, but its key still begins with "friendApplicationList-", so the friend list
// is searched next.
test.each<[string, ContactRecord, SectionKey, ContactSection[], object | undefined]>([
  [
    "a friend whose record has changed is shown anew",
    section("friendList", friend).entries[0],
    "friendList",
    [section("friendList", { ...friend, remark: "Lin from work" })],
    { ...friend, remark: "Lin from work" },
  ],
  [
    "an accepted request leads to the friend",
    section("friendApplicationList", asked).entries[0],
    "friendApplicationList",
    [section("friendApplicationList"), section("friendList", friend)],
    friend,
  ],
  [
    "a deleted friend is selected no more",
    section("friendList", friend).entries[0],
    "friendList",
    [section("friendList")],
    undefined,
  ],
  [
    "somebody found by a search becomes the request that was sent to them",
    found,
    "friendApplicationList",
    [section("friendApplicationList", askedBack)],
    askedBack,
  ],
  [
    "somebody found by a search stays when the lists change for other reasons",
    stranger,
    "friendList",
    [section("friendList", friend)],
    stranger,
  ],
])("%s", (_name, selected, changed, sections, expected) => {
  const refreshed = refreshSelected(selected, changed, sections);

  // Compares only the fields named in the row, leaving the renderKey aside.
  expect(refreshed).toEqual(expected && expect.objectContaining(expected));
});

test("a search that finds a friend or an own group leads to what is known of them", () => {
  const team = { kind: "group", groupID: "team" } as const;
  const sections = [
    section("groupList", { ...team, selfInfo: { userID: "mia" } }),
    section("friendList", friend),
  ];

  expect(findInOwnLists(found, sections)).toMatchObject(friend);
  // The group that was searched for lacks this field, so its presence proves that the entry of the
  // list was returned.
  expect(findInOwnLists(team, sections)).toHaveProperty("selfInfo");
  expect(findInOwnLists(stranger, sections)).toBe(stranger);
});
