/*
 * Checks which events a UserManager emits as it is given lists of users and of publishers.
 * Listeners set up before each test turn the events into lines of text in `news`, and the tests
 * compare these lines, in order, after each step. The PUBLISHER_ADDED listener also hands a small
 * downlink back to the manager, which the later steps depend on.
 */
import { beforeEach, expect, it } from "vitest";

import { MutedFlag, UserManagerEvent } from "../base/enums.ts";
import { getMuteStateFromFlag } from "../base/mute-state.ts";
import { loggerManager } from "../base/reports/logger.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import { UserManager, type PublishedUser } from "./user-manager.ts";

const ANCHOR = 20;
const AUDIENCE = 21;
const SOUND = MutedFlag.AUDIO;
const SOUND_AND_PICTURE = MutedFlag.AUDIO | MutedFlag.VIDEO;

let manager: UserManager;
let news: string[];

beforeEach(() => {
  manager = new UserManager("me", loggerManager.createLogger({ id: "room" }));
  news = [];
  manager.on(UserManagerEvent.USER_ADDED, ({ userId, role }) =>
    news.push(`${userId} comes as ${role}`),
  );
  manager.on(UserManagerEvent.USER_REMOVED, (userId) => news.push(`${userId} leaves`));
  manager.on(UserManagerEvent.PUBLISHER_ADDED, (publisher) => {
    news.push(`${publisher.userId} publishes`);
    // The manager doesn't store a publisher by itself. Without this call the second list with anna
    // would announce her again.
    manager.addRemotePublishedUser(createDownlink(publisher));
  });
  manager.on(UserManagerEvent.PUBLISHER_REMOVED, (userId) => news.push(`${userId} stops`));
  manager.on(UserManagerEvent.PUBLISH_STATE_CHANGED, ({ prevMuteState, muteState, flag }) =>
    news.push(`${muteState.userId} video ${prevMuteState.hasVideo}>${muteState.hasVideo} ${flag}`),
  );
  manager.on(UserManagerEvent.SELF_LISTED, ({ userId }) => news.push(`${userId} is listed`));
});

function createDownlink({ userId, flag }: PublishedUser): Downlink {
  const downlink = {
    userId,
    flag,
    // Computed on each read, because the manager sets `flag` to 0 and then reads the state again:
    // after a stop, video has to turn from true to false.
    get muteState() {
      return getMuteStateFromFlag(this.flag, userId);
    },
  };
  return downlink as Downlink;
}

function takeNews(): string[] {
  // Empties the same array the listeners push to, so the next check sees only what came after this
  // one.
  return news.splice(0);
}

const publisher = (userId: string, flag: number) => ({ userId, tinyId: `1${userId}`, flag });

it("follows the service's list of users, without the own one", () => {
  const users = ["me", "anna", "ben"].map((userId) => ({ userId, tinyId: "1", role: AUDIENCE }));
  manager.setUserList(users);
  expect(takeNews()).toEqual(["anna comes as audience", "ben comes as audience"]);
  manager.setUserList(users.slice(0, 2));
  // Ben is already gone here, so the repeated list adds no second line.
  manager.setUserList(users.slice(0, 2));
  expect(takeNews()).toEqual(["ben leaves"]);
});

it("tells who publishes what, and nothing when the list is the same again", () => {
  manager.setRemotePublishedUserList([publisher("me", SOUND), publisher("anna", SOUND)]);
  expect(takeNews()).toEqual([
    "me is listed",
    "anna comes as anchor",
    "anna publishes",
    "anna video false>false 8",
  ]);
  manager.setRemotePublishedUserList([publisher("anna", SOUND)]);
  expect(takeNews()).toEqual([]);
  manager.setRemotePublishedUserList([publisher("anna", SOUND_AND_PICTURE)]);
  expect(takeNews()).toEqual(["anna video false>true 9"]);
  // An empty list ends the publishing but not the stay: anna remains in `userMap`.
  manager.setRemotePublishedUserList([]);
  expect(takeNews()).toEqual(["anna stops", "anna video true>false 0"]);
  expect([...manager.userMap.keys()]).toEqual(["anna"]);
});

it("ends what somebody publishes before telling that they left", () => {
  manager.addUser({ userId: "anna", tinyId: "1", role: ANCHOR });
  manager.setRemotePublishedUserList([publisher("anna", SOUND_AND_PICTURE)]);
  takeNews();
  manager.deleteUser("anna", 1);
  // She is no longer known, so the second call causes no events.
  manager.deleteUser("anna", 1);
  expect(takeNews()).toEqual(["anna stops", "anna video true>false 0", "anna leaves"]);
  expect(manager.getPublishedUser("anna")).toBeUndefined();
});
