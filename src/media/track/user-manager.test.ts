import { beforeEach, expect, it } from "vitest";

import type { Downlink } from "../base/contracts.ts";
import { getMuteStateFromFlag } from "../base/mute-state.ts";
import { UserManager } from "./user-manager.ts";

const SOUND = 8;
const SOUND_AND_PICTURE = 9;

let users: UserManager;
let events: string[];

beforeEach(() => {
  events = [];
  users = new UserManager("ben", { info: () => {} });
  users.on("1", ({ userId, role }) => events.push(`${userId} comes as ${role}`));
  users.on("2", (userId) => events.push(`${userId} leaves`));
  users.on("3", ({ userId, flag }) => {
    events.push(`${userId} publishes`);
    users.addRemotePublishedUser(createDownlink(userId, flag));
  });
  users.on("5", (userId) => events.push(`${userId} stops`));
  users.on("6", ({ prevMuteState, muteState }) =>
    events.push(
      `${muteState.userId}'s picture: ${prevMuteState.hasVideo} -> ${muteState.hasVideo}`,
    ),
  );
});

function createDownlink(userId: string, flag: number): Downlink {
  return {
    userId,
    flag,
    get muteState() {
      return getMuteStateFromFlag(this.flag, userId);
    },
  } as Downlink;
}

function takeEvents(): string[] {
  return events.splice(0);
}

function list(userId: string, flag: number) {
  return { userId, tinyId: `tiny ${userId}`, flag };
}

it("follows the list of publishers, and never takes the own user for somebody else", () => {
  users.setRemotePublishedUserList([list("ben", SOUND), list("anna", SOUND)]);
  expect(takeEvents()).toEqual([
    "anna comes as anchor",
    "anna publishes",
    "anna's picture: false -> false",
  ]);
  users.setRemotePublishedUserList([list("anna", SOUND)]);
  expect(takeEvents()).toEqual([]);
  users.setRemotePublishedUserList([list("anna", SOUND_AND_PICTURE)]);
  expect(takeEvents()).toEqual(["anna's picture: false -> true"]);
  users.setRemotePublishedUserList([]);
  expect(takeEvents()).toEqual(["anna stops", "anna's picture: true -> false"]);
});

it("follows the list of users, and ends what somebody publishes who is gone", () => {
  users.setUserList([
    { userId: "ben", tinyId: "1", role: 20 },
    { userId: "carl", tinyId: "2", role: 21 },
  ]);
  expect(takeEvents()).toEqual(["carl comes as audience"]);
  users.setRemotePublishedUserList([list("carl", SOUND)]);
  takeEvents();
  users.setUserList([]);
  expect(takeEvents()).toEqual(["carl stops", "carl's picture: false -> false", "carl leaves"]);
});
