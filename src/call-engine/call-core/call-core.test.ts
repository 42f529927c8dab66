/*
 * Plays whole calls between devices in memory under a fake clock, and compares what each device
 * has told and what stands in the chats. The devices of a test share one CallWorld, through which
 * their chats and media meet. A deed goes through act, which starts it and doesn't wait, so the
 * test has to move the clock before it looks at the outcome. A table covers known courses of
 * calls, seeded random presses look for states that break the rules, and single tests hold back or
 * make up signals to hit one particular moment.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { seededRandom } from "#common/testing";
import type { CallContent } from "#messaging";

import { CallWorld, MemoryChat, MemoryMedia } from "../testing/call-world.ts";
import { Device } from "../testing/device.ts";
import type { CallRequest } from "./operations.ts";

/**
 * The numbers that a call's content has as its media type. They turn up in the expected texts as
 * well: CALL_TYPE_CHANGED 2 is a change to video.
 */
const VOICE = 1;
const VIDEO = 2;
/**
 * Time given to every step with actions, so the durations in the table follow from the steps. To
 * accept in one step and hang up in the next tells 0; one more step in between tells 1.
 */
const STEP_MS = 1000;
/**
 * The first is for calls that had begun, the second for calls that never did. After either one the
 * screen shows nobody, and no second end may follow for the same call.
 */
const END_EVENTS = ["CALLING_END", "ON_CALL_NOT_CONNECTED"];
/**
 * The numbers 0 to 19. The seed stands in the test's name, so a failing run can be played again by
 * itself.
 */
const SEEDS = Array.from({ length: 20 }, (_, seed) => seed);

// Calls ring and wait for many seconds, which pass at once here. What waits for a timer goes on
// only when the test advances the clock. Log-ins are awaited without that, so they must do without
// timers.
beforeEach(() => {
  vi.useFakeTimers();
});

// Timers still pending, such as those of calls that ring on, are dropped with the fake clock and
// don't fire in the next test.
afterEach(() => {
  vi.useRealTimers();
});

/** What a user presses, or what happens to the device. */
type Deed =
  | Readonly<CallRequest>
  | ["disappear"]
  /** Only a made-up client tells the group that the call is over, and stays in it. */
  | ["pretendToLeave"]
  /** And invites who is there. */
  | ["inviteAgain", userID: string]
  | ["cut" | "cutMedia" | "restart", seconds: number];
/**
 * The device's name comes first and the deed follows flat, as in "ben", "cut", 4. A name with a
 * number, such as ben 2, is a further device of the same user.
 */
type Action = readonly [device: string, ...deed: Deed];
/** What a device is asked for, several at once, or a pause in seconds. */
type Step = number | Action | { readonly together: readonly Action[] };

/**
 * Devices that told doesn't name go unchecked. It also decides who exists: anna, ben and carl are
 * there in any case, others only if told has them. In one flow dora is called without being named
 * there, so no phone of hers answers, and ben hears NO_RESP dora.
 */
interface Flow {
  readonly name: string;
  readonly steps: readonly Step[];
  /** What each device has told, without what comes again and again. */
  readonly told: Readonly<Record<string, string>>;
  /** What stands in the chats. */
  readonly lines: string;
}

/**
 * After the name and the request come the group, the people called, the media type and the
 * options. Where ben calls back at the same moment, one invitation survives: he withdraws his own
 * and accepts this one, and as he wanted video, anna hears CALL_TYPE_CHANGED 2.
 */
const callBen = ["anna", "calls", "", ["ben"], VOICE, {}] as const;
/**
 * Dora belongs to the group as well, yet isn't called by this.
 */
const callTeam = ["anna", "calls", "team", ["ben", "carl"], VOICE, {}] as const;

/**
 * A room fixed beforehand. With it two separate calls can meet in one room, and somebody can join
 * by the number alone, which is then given as the text 7.
 */
const ROOM_7 = { room_id: { int_room_id: 7, str_room_id: "" } };

/**
 * Events in told stand in their order, each with its person, reason and seconds; lines has the
 * signals of everybody in one row. In the first flow a second passes after ben accepts, then the
 * pause of 5, so 6 seconds lie between the two presses and 5 are told as the duration. Some rules
 * show in the table: whoever is in another call refuses by himself, a call between two ends when a
 * third one is in its room, and a call that the others have left ends with the reason alone.
 */
const flows: readonly Flow[] = [
  {
    name: "answered and hung up",
    steps: [callBen, ["ben", "accept"], 5, ["anna", "hangup"]],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 5",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END hangup 5",
    },
    lines: "anna invite, ben accept, anna hangup 5",
  },
  {
    name: "declined",
    steps: [callBen, ["ben", "reject"]],
    told: {
      anna: "REJECT ben, ON_CALL_NOT_CONNECTED rejected",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED rejected",
    },
    lines: "anna invite, ben reject",
  },
  {
    name: "cancelled",
    steps: [callBen, ["anna", "hangup"]],
    told: {
      anna: "ON_CALL_NOT_CONNECTED cancelled",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED cancelled",
    },
    lines: "anna invite, anna cancel",
  },
  {
    name: "not answered on any of two devices",
    steps: [callBen, 34],
    told: {
      anna: "NO_RESP ben, ON_CALL_NOT_CONNECTED noAnswer",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED noAnswer",
      "ben 2": "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED noAnswer",
    },
    lines: "anna invite, ben timeout",
  },
  {
    name: "meant to ring for a day, by somebody who has gone",
    steps: [["carl", "calls", "", ["ben"], VOICE, { timeout: 86_400 }], ["carl", "disappear"], 310],
    told: { ben: "ON_CALL_RECEIVED carl, ON_CALL_NOT_CONNECTED noAnswer" },
    lines: "carl invite",
  },
  {
    name: "answered on one of two devices",
    steps: [callBen, ["ben", "accept"], ["ben", "hangup"]],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 0",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END hangup 0",
      "ben 2": "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED handledElsewhere",
    },
    lines: "anna invite, ben accept, ben hangup 0",
  },
  {
    name: "begun by both at the same moment",
    steps: [
      { together: [callBen, ["ben", "calls", "", ["anna"], VIDEO, {}]] },
      3,
      ["ben", "hangup"],
    ],
    told: {
      anna: "CALL_TYPE_CHANGED 2, USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 3",
      ben: "USER_ENTER anna, ON_CALL_BEGIN, CALLING_END hangup 3",
    },
    lines: "anna invite, ben invite, ben cancel, ben accept, ben hangup 3",
  },
  {
    name: "answered with a call",
    steps: [callBen, ["ben", "calls", "", ["anna"], VOICE, {}], ["anna", "hangup"]],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 0",
      ben: "ON_CALL_RECEIVED anna, USER_ENTER anna, ON_CALL_BEGIN, CALLING_END hangup 0",
    },
    lines: "anna invite, ben accept, anna hangup 0",
  },
  {
    name: "accepted and cancelled at the same moment",
    steps: [
      callBen,
      {
        together: [
          ["ben", "accept"],
          ["anna", "hangup"],
        ],
      },
      3,
    ],
    told: {
      anna: "ON_CALL_NOT_CONNECTED cancelled",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED cancelled",
    },
    lines: "anna invite, ben accept, anna cancel",
  },
  {
    name: "hung up by both at the same moment",
    steps: [
      callBen,
      ["ben", "accept"],
      {
        together: [
          ["anna", "hangup"],
          ["ben", "hangup"],
        ],
      },
      3,
    ],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 0",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END hangup 0",
    },
    lines: "anna invite, ben accept, anna hangup 0",
  },
  {
    name: "hung up by the last two at the same moment while it rings at a third",
    steps: [
      callTeam,
      ["ben", "accept"],
      {
        together: [
          ["anna", "hangup"],
          ["ben", "hangup"],
        ],
      },
    ],
    told: { carl: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED cancelled" },
    lines: "anna invite, ben accept, ben hangup 0",
  },
  {
    name: "wanted by somebody else too",
    steps: [
      callBen,
      ["ben", "accept"],
      ["carl", "calls", "", ["ben"], VOICE, {}],
      ["ben", "hangup"],
    ],
    told: {
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END hangup 1",
      carl: "LINE_BUSY ben, ON_CALL_NOT_CONNECTED busy",
    },
    lines: "anna invite, ben accept, carl invite, ben reject, ben hangup 1",
  },
  {
    name: "left by a page without a word",
    steps: [callBen, ["ben", "accept"], ["anna", "disappear"], 4],
    told: { ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END alone 0" },
    lines: "anna invite, ben accept, ben hangup 0",
  },
  {
    name: "accepted while the caller has no network",
    steps: [callBen, ["anna", "cut", 25], ["ben", "accept"], 19],
    told: { ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, CALLING_END alone 15" },
    lines: "anna invite, ben accept, ben hangup 15",
  },
  {
    name: "without a network for long",
    steps: [callBen, ["ben", "accept"], ["anna", "cutMedia", 60], 45],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 33",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END alone 30",
    },
    lines: "anna invite, ben accept, ben hangup 30",
  },
  {
    name: "held while the service starts again, which lets one in sooner than the other",
    steps: [
      callTeam,
      ["ben", "accept"],
      ["carl", "accept"],
      {
        together: [
          ["anna", "restart", 1],
          ["ben", "restart", 12],
          ["carl", "restart", 30],
        ],
      },
      20,
    ],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, USER_ENTER carl, USER_LEAVE carl",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, USER_ENTER carl",
    },
    lines: "anna invite, ben accept, carl accept",
  },
  {
    name: "hung up without a network, and begun anew",
    steps: [
      callBen,
      ["ben", "accept"],
      {
        together: [
          ["anna", "cut", 3],
          ["anna", "cutMedia", 30],
          ["anna", "hangup"],
        ],
      },
      3,
      callBen,
      ["ben", "accept"],
      ["ben", "hangup"],
    ],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 0, USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 0",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END hangup 4, ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END hangup 0",
    },
    lines: "anna invite, ben accept, anna invite, ben hangup 4, ben accept, ben hangup 0",
  },
  {
    name: "hung up while it is being placed without a network",
    steps: [{ together: [["anna", "cut", 4], callBen, ["anna", "hangup"]] }, 5],
    told: {
      anna: "ON_CALL_NOT_CONNECTED cancelled",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED cancelled",
    },
    lines: "anna invite, anna cancel",
  },
  {
    name: "accepted and hung up without a network",
    steps: [
      callBen,
      {
        together: [
          ["ben", "cut", 4],
          ["ben", "accept"],
          ["ben", "hangup"],
        ],
      },
      4,
    ],
    told: {
      anna: "ON_CALL_NOT_CONNECTED hangup",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED hangup",
    },
    lines: "anna invite, ben accept, ben hangup 0",
  },
  {
    name: "wanted once more from another device",
    steps: [
      callBen,
      ["ben", "accept"],
      ["anna 2", "calls", "", ["ben"], VIDEO, {}],
      ["ben 2", "calls", "", ["anna"], VIDEO, {}],
      ["anna", "hangup"],
    ],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 2",
      "anna 2":
        "LINE_BUSY ben, ON_CALL_NOT_CONNECTED busy, ON_CALL_RECEIVED ben, ON_CALL_NOT_CONNECTED handledElsewhere",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END hangup 2",
      "ben 2":
        "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED handledElsewhere, ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED handledElsewhere, LINE_BUSY anna, ON_CALL_NOT_CONNECTED busy",
    },
    lines:
      "anna invite, ben accept, anna invite, ben reject, ben invite, anna reject, anna hangup 2",
  },
  {
    name: "begun again on another device while it rings",
    steps: [
      callBen,
      ["anna", "disappear"],
      ["anna 2", "calls", "", ["ben"], VIDEO, {}],
      ["ben", "reject"],
    ],
    told: {
      "anna 2": "REJECT ben, ON_CALL_NOT_CONNECTED rejected",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED cancelled, ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED rejected",
    },
    lines: "anna invite, anna invite, ben reject",
  },
  {
    name: "switched to video and back",
    steps: [
      callBen,
      ["ben", "accept"],
      ["ben", "switchCallMediaType", VIDEO],
      ["anna", "switchCallMediaType", VOICE],
      ["anna", "hangup"],
    ],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALL_TYPE_CHANGED 2, CALLING_END hangup 2",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALL_TYPE_CHANGED 1, CALLING_END hangup 2",
    },
    lines: "anna invite, ben accept, ben switchToVideo, anna switchToAudio, anna hangup 2",
  },
  {
    name: "held in a chat group, where people come and go",
    steps: [
      callTeam,
      ["carl", "reject"],
      ["ben", "accept"],
      ["ben", "inviteUser", ["carl"], {}],
      ["carl", "accept"],
      ["anna", "hangup"],
      5,
      ["ben", "hangup"],
      4,
    ],
    told: {
      anna: "REJECT carl, USER_ENTER ben, ON_CALL_BEGIN, ON_USER_INVITING carl, USER_ENTER carl, CALLING_END hangup 2",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, REJECT carl, USER_ENTER anna, USER_ENTER carl, USER_LEAVE anna, CALLING_END hangup 8",
      carl: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED rejected, ON_CALL_RECEIVED ben, ON_CALL_BEGIN, USER_ENTER anna, USER_ENTER ben, USER_LEAVE anna, USER_LEAVE ben, CALLING_END alone 6",
    },
    lines: "anna invite, carl reject, ben accept, ben invite, carl accept, carl hangup 6",
  },
  {
    name: "left by its caller before the last one answers",
    steps: [callTeam, ["ben", "accept"], ["anna", "hangup"], ["carl", "accept"], 3],
    told: { carl: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER ben, USER_LEAVE anna" },
    lines: "anna invite, ben accept, carl accept",
  },
  {
    name: "left at once by the only one who has answered, and then by its caller",
    steps: [
      callTeam,
      {
        together: [
          ["ben", "accept"],
          ["ben", "hangup"],
        ],
      },
      4,
      ["anna", "hangup"],
    ],
    told: { carl: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED cancelled" },
    lines: "anna invite, ben accept, anna hangup 0",
  },
  {
    name: "not answered by somebody who was called before the others came",
    steps: [
      ["carl", "disappear"],
      ["anna", "calls", "team", ["carl"], VOICE, {}],
      15,
      ["anna", "inviteUser", ["ben"], {}],
      ["ben", "accept"],
      20,
    ],
    told: {
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, NO_RESP carl",
    },
    lines: "anna invite, anna invite, ben accept, anna timeout",
  },
  {
    name: "given up by its caller while somebody answers who was called later",
    steps: [
      ["anna", "calls", "team", ["ben"], VOICE, {}],
      ["anna", "inviteUser", ["carl"], {}],
      {
        together: [
          ["anna", "hangup"],
          ["carl", "accept"],
        ],
      },
      4,
    ],
    told: {
      ben: "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED cancelled",
      carl: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_LEAVE anna, NO_RESP ben, CALLING_END alone 0",
    },
    lines: "anna invite, anna invite, anna cancel, carl accept, anna cancel, carl hangup 0",
  },
  {
    name: "left by its last one while somebody answers, and another phone still rings",
    steps: [
      ["anna", "calls", "team", ["ben", "carl", "dora"], VOICE, {}],
      ["carl", "accept"],
      ["anna", "hangup"],
      {
        together: [
          ["carl", "hangup"],
          ["ben", "accept"],
        ],
      },
      8,
    ],
    told: {
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, NO_RESP dora, USER_LEAVE carl, USER_LEAVE anna, CALLING_END alone 4",
    },
    lines: "anna invite, carl accept, ben accept, carl hangup 1, ben hangup 4",
  },
  {
    name: "left by somebody while a newcomer answers",
    steps: [
      ["anna", "calls", "team", ["ben"], VOICE, {}],
      ["ben", "accept"],
      ["anna", "inviteUser", ["carl"], {}],
      {
        together: [
          ["carl", "accept"],
          ["ben", "hangup"],
        ],
      },
      4,
    ],
    told: {
      carl: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, USER_LEAVE ben",
    },
    lines: "anna invite, ben accept, anna invite, carl accept",
  },
  {
    name: "held by several without a chat group",
    steps: [
      ["anna", "calls", "", ["ben", "carl"], VOICE, {}],
      ["ben", "accept"],
      ["carl", "accept"],
      ["anna", "hangup"],
      ["ben", "hangup"],
      4,
    ],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, USER_ENTER carl, CALLING_END hangup 1",
      carl: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, USER_ENTER ben, USER_LEAVE anna, USER_LEAVE ben, CALLING_END alone 1",
    },
    lines: "anna invite, anna invite, ben accept, carl accept, anna hangup 1, anna hangup 1",
  },
  {
    name: "joined by its room alone, and left by one of the others",
    steps: [
      ["anna", "calls", "team", ["ben"], VOICE, ROOM_7],
      ["ben", "accept"],
      ["carl", "join", "7"],
      ["ben", "hangup"],
    ],
    told: { carl: "ON_CALL_BEGIN, USER_ENTER anna, USER_ENTER ben, USER_LEAVE ben" },
    lines: "anna invite, ben accept",
  },
  {
    name: "joined by one whom two invite, one of them without a line",
    steps: [
      ["anna", "calls", "team", ["ben"], VOICE, {}],
      ["ben", "accept"],
      ["anna", "cut", 14],
      ["anna", "inviteUser", ["carl"], {}],
      ["ben", "inviteUser", ["carl"], {}],
      ["carl", "accept"],
      20,
      ["carl", "hangup"],
    ],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, USER_ENTER carl, USER_LEAVE carl",
    },
    lines:
      "anna invite, ben accept, ben invite, carl accept, anna invite, anna cancel, carl accept",
  },
  {
    name: "left in words alone by somebody who stays to listen",
    steps: [callTeam, ["ben", "accept"], ["carl", "accept"], ["carl", "pretendToLeave"], 20],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, USER_ENTER carl",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, USER_ENTER carl",
    },
    lines: "anna invite, ben accept, carl accept, carl hangup",
  },
  {
    name: "held with one person, in a room where others are",
    steps: [
      ["anna", "calls", "team", ["dora"], VOICE, ROOM_7],
      ["dora", "accept"],
      ["carl", "calls", "", ["ben"], VOICE, ROOM_7],
      ["ben", "accept"],
    ],
    told: {
      anna: "USER_ENTER dora, ON_CALL_BEGIN, USER_ENTER carl, USER_ENTER ben, USER_LEAVE carl, USER_LEAVE ben",
      ben: "ON_CALL_RECEIVED carl, ON_CALL_NOT_CONNECTED overheard",
      dora: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, USER_ENTER carl, USER_ENTER ben, USER_LEAVE carl, USER_LEAVE ben",
    },
    lines: "anna invite, dora accept, carl invite, ben accept",
  },
  {
    name: "entered by a third one though two hold it",
    steps: [
      ["anna", "calls", "", ["ben"], VOICE, ROOM_7],
      ["ben", "accept"],
      ["carl", "join", "7"],
    ],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALLING_END overheard 0",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END overheard 0",
    },
    lines: "anna invite, ben accept",
  },
  {
    name: "full of invitations to one who is there",
    steps: [
      callTeam,
      ["ben", "accept"],
      ["carl", "accept"],
      ...Array.from({ length: 5 }, () => ["carl", "inviteAgain", "ben"] as const),
    ],
    told: {
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, USER_ENTER carl",
    },
    lines:
      "anna invite, ben accept, carl accept, carl invite, ben accept, carl invite, carl invite, carl invite, carl invite",
  },
];

test.each(flows)("a call that is $name", async ({ steps, told, lines }) => {
  // Chance and the second argument are fixed, so the course, and with it the order of the texts,
  // is the same in every run.
  const world = new CallWorld(seededRandom(1), () => 100);
  world.groups.set("team", ["anna", "ben", "carl", "dora"]);
  const devices = new Map<string, Device>();
  const names = new Set(["anna", "ben", "carl", ...Object.keys(told)]);
  // The user is the name up to the space: ben and ben 2 both log in as ben. A device that only
  // told names is started as well, and rings along.
  for (const name of names) devices.set(name, startDevice(world, name.split(" ")[0]));
  // Everybody is logged in before the first step, so that an early invitation finds its people
  // there.
  await Promise.all([...devices.values()].map((device) => device.logIn()));

  for (const step of steps) {
    if (typeof step === "number") {
      // A pause adds to the second that the step before has already had: a call followed by 34 is
      // 35 seconds old when the loop ends, and 36 when the texts are compared.
      await vi.advanceTimersByTimeAsync(step * 1000);
      continue;
    }
    const actions = "together" in step ? step.together : [step];
    // Actions of one step start without any time between them, in the order written. So a cut line
    // stands before the hang-up that has to do without it. The device must exist, which for names
    // other than the three usual ones means that told has them.
    for (const [name, ...deed] of actions) act(devices.get(name)!, deed);
    await vi.advanceTimersByTimeAsync(STEP_MS);
  }
  // The last press gets a further second, so that signals on their way arrive before the texts are
  // compared.
  await vi.advanceTimersByTimeAsync(STEP_MS);

  for (const [name, expected] of Object.entries(told)) {
    // The whole text has to match, so an event too many fails as well as one that is missing or
    // out of order.
    expect(describeEvents(devices.get(name)!), name).toBe(expected);
  }
  expect(describeLines(world)).toBe(lines);
});

/** Finds what no table thinks of. */
test.each(SEEDS)("whatever people press, every call ends (%i)", async (seed) => {
  // Presses and the world draw from the same generator, so the seed settles both. One more draw
  // anywhere shifts those after it, and a seed then plays another course than before.
  const random = seededRandom(seed);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  // The second argument draws a new number below 400 whenever it is asked, while the flows above
  // have a constant 100.
  const world = new CallWorld(random, () => random() * 400);
  const people = ["anna", "ben", "carl"];
  world.groups.set("team", people);
  // Ben has two devices, so calls that are answered or refused elsewhere can occur here too.
  const devices = [...people, "ben"].map((userID) => startDevice(world, userID));
  await Promise.all(devices.map((device) => device.logIn()));

  // Functions, so that people, media types and lengths are drawn anew at each press. Accept stands
  // there three times among 14, which gives calls a better chance to be answered. Some deeds make
  // no sense at the moment they are drawn, like calling oneself or hanging up without a call; act
  // ignores a refusal.
  const actions: readonly (() => Deed)[] = [
    () => ["calls", "", [pick(people)], pick([VOICE, VIDEO]), {}],
    () => ["calls", "", people, VOICE, {}],
    () => ["calls", "team", people, VIDEO, {}],
    () => ["accept"],
    () => ["accept"],
    () => ["accept"],
    () => ["reject"],
    () => ["inviteUser", [pick(people)], {}],
    () => ["openCamera", -1, "localVideo"],
    () => ["hangup"],
    () => ["cut", random() * 12],
    () => ["cutMedia", random() * 12],
    () => ["restart", random() * 12],
    () => ["pretendToLeave"],
  ];
  for (let press = 0; press < 120; press++) {
    const deed = pick(actions)();
    act(pick(devices), deed);
    // Less than a second, so a press can come while the one before is still under way. The 120
    // presses take about a minute on average.
    await vi.advanceTimersByTimeAsync(random() * 1000);
  }
  // Cuts and restarts last less than 12 seconds, so the lines have been back for long when rooms
  // and screens are compared.
  await vi.advanceTimersByTimeAsync(60_000);
  for (const room of world.rooms.values()) {
    // Taken from the room itself, not from what the devices tell. A person who is there with two
    // devices stands in this list twice.
    const inside = [...room].map(({ userID }) => userID).toSorted();
    for (const device of devices.filter(({ media }) => room.has(media))) {
      // A device doesn't tell that its own user enters, so the user is added here. Both lists are
      // sorted, because people may come in a different order for each device.
      expect([device.userID, ...findShown(device)].toSorted()).toEqual(inside);
    }
  }

  // Pressed on devices without a call too; a refusal is ignored. A minute later nobody may be left
  // in a room.
  for (const device of devices) act(device, ["hangup"]);
  await vi.advanceTimersByTimeAsync(60_000);

  // A room may stay in the world without anybody in it; only people left behind count as a
  // failure.
  expect([...world.rooms.values()].filter((room) => room.size > 0)).toEqual([]);
  for (const device of devices) {
    const { isCameraOn, isMicrophoneOn } = device.media;
    // Whatever was opened on the way has to be off again once the last call is over.
    expect({ isCameraOn, isMicrophoneOn }).toEqual({ isCameraOn: false, isMicrophoneOn: false });
    expect(findLooseEnds(device)).toEqual([]);

    // A call that got stuck inside the device would show here, as a new one would be refused or
    // not answered. Nobody has to pick up: being placed is enough for the call ID. The request
    // goes past act, which would hide a refusal.
    const next = device.ask("calls", "", ["nobody"], VOICE, {});
    // The clock moves before the promise is awaited; the other way round the test could wait for a
    // timer that nobody advances.
    await vi.advanceTimersByTimeAsync(1000);
    await expect(next, "the next call").resolves.toHaveProperty("callId");
  }
});

test("two who call each other talk, also when one hears of call and answer in the same moment", async () => {
  const world = new CallWorld(
    () => 0,
    () => 20,
  );
  const [anna, ben] = ["anna", "ben"].map((userID) => startDevice(world, userID));
  await Promise.all([anna.logIn(), ben.logIn()]);
  // Until he knows that his invitation has arrived, he can't withdraw it.
  const invite = ben.chat.invite.bind(ben.chat);
  // The invitation goes out at once, but ben learns of that 600 ms later. The original is bound
  // beforehand, since calling ben.chat.invite in here would run into this replacement again.
  vi.spyOn(ben.chat, "invite").mockImplementation(async (invitation) => {
    const invited = await invite(invitation);
    await new Promise((resolve) => setTimeout(resolve, 600));
    return invited;
  });
  act(anna, ["calls", "", ["ben"], VOICE, {}]);
  act(ben, ["calls", "", ["anna"], VIDEO, {}]);
  await vi.advanceTimersByTimeAsync(10);
  // Her line is cut from 10 to 510 ms, and ben hears of his own invitation after 600 at the
  // earliest. So he can't have withdrawn it yet when her line is back.
  act(anna, ["cut", 0.5]);
  await vi.advanceTimersByTimeAsync(STEP_MS);

  // Neither phone rings: there is no ON_CALL_RECEIVED on either side. Anna's voice call becomes a
  // video call, as ben asked for.
  expect(describeEvents(anna)).toBe("CALL_TYPE_CHANGED 2, USER_ENTER ben, ON_CALL_BEGIN");
  expect(describeEvents(ben)).toBe("USER_ENTER anna, ON_CALL_BEGIN");
});

test("whoever loses a group leaves its call at once, be it ringing or not", async () => {
  const world = new CallWorld(
    () => 0,
    () => 20,
  );
  const names = ["anna", "ben", "carl", "dora"];
  world.groups.set("team", names);
  const devices = names.map((userID) => startDevice(world, userID));
  const [anna, ben, carl, dora] = devices;
  await Promise.all(devices.map((device) => device.logIn()));
  act(anna, ["calls", "team", ["ben", "carl", "dora"], VOICE, {}]);
  await vi.advanceTimersByTimeAsync(STEP_MS);
  // Dora doesn't answer, so one phone still rings when the group goes.
  for (const device of [ben, carl]) act(device, ["accept"]);
  await vi.advanceTimersByTimeAsync(STEP_MS);

  // Only carl loses the group here. The others keep theirs, so ben just sees him leave.
  carl.chat.forgetGroup("team");
  await vi.advanceTimersByTimeAsync(STEP_MS);
  // The pattern is tied to the end of the text: this must be the last event, and what came before
  // is left open.
  expect(describeEvents(carl)).toMatch(/, CALLING_END groupLost 0$/);
  expect(describeEvents(ben)).toMatch(/, USER_LEAVE carl$/);

  // The clock isn't moved after this, so the calls have to end while dissolve runs, without
  // waiting for a timer. Dora, who has not answered, is told of a call that didn't come about
  // instead of one that ended.
  world.dissolve("team");
  expect(describeEvents(anna)).toMatch(/, CALLING_END groupLost 1$/);
  expect(describeEvents(ben)).toMatch(/, CALLING_END groupLost 1$/);
  expect(describeEvents(dora)).toMatch(/, ON_CALL_NOT_CONNECTED cancelled$/);
});

test("an answer that comes along with the invitation isn't forgotten", async () => {
  const world = new CallWorld(
    () => 0,
    () => 0,
  );
  // The single device of this test. What anna, ben and eve say is put into its chat by hand.
  const carl = startDevice(world, "carl");
  await carl.logIn();
  const content: CallContent = {
    command: "audioCall",
    mediaType: VOICE,
    starter: "anna",
    callId: "room",
    roomId: 0,
    strRoomId: "room",
  };
  const inviteeList = ["ben", "carl"];
  const invitation = { inviteID: "1", inviter: "anna", groupID: "team", inviteeList, content };
  // These signals come straight after one another, with no time passing in between, so ben's
  // refusal has to be kept until the call is there. Eve's signal names her as the inviter too; if
  // it counted, carl would have nothing left to accept a second later.
  carl.chat.hear({ ...invitation, action: "invite" }, "anna");
  carl.chat.hear({ ...invitation, action: "reject", inviteeList: ["ben"] }, "ben");
  // Nobody calls off what somebody else has begun.
  carl.chat.hear({ ...invitation, action: "cancel", inviter: "eve" }, "eve");
  await vi.advanceTimersByTimeAsync(STEP_MS);
  act(carl, ["accept"]);
  await vi.advanceTimersByTimeAsync(STEP_MS);

  // Other events may stand around it, since nobody else is really in the room; the test asks for
  // this one alone.
  expect(describeEvents(carl)).toContain("REJECT ben");
});

test("an invitation names no more people than a room holds", async () => {
  const world = new CallWorld(
    () => 0,
    () => 20,
  );
  const [anna, ben] = ["anna", "ben"].map((userID) => startDevice(world, userID));
  await Promise.all([anna, ben].map((device) => device.logIn()));
  // Ben stands behind 800 others. A list cut down to its beginning would leave out the very person
  // whose phone rings, so the checks ask for both: a short list, and ben in it.
  const crowd = Array.from({ length: 800 }, (_, number) => `nobody ${number}`);
  world.groups.set("team", ["anna", "ben"]);
  act(anna, ["calls", "team", [...crowd, "ben"], VOICE, {}]);
  await vi.advanceTimersByTimeAsync(STEP_MS);

  const { calleeIdList } = ben.events[0].contents as { calleeIdList: string[] };
  expect(calleeIdList.length).toBeLessThan(50);
  expect(calleeIdList).toContain("ben");
});

test("a group call goes on when the first one who is inside leaves it", async () => {
  const world = new CallWorld(
    () => 0,
    () => 20,
  );
  const names = ["anna", "ben", "carl", "dora"];
  world.groups.set("team", names);
  const [anna, ben, carl, dora] = names.map((userID) => startDevice(world, userID));
  await Promise.all([anna, ben, carl, dora].map((device) => device.logIn()));
  // Anna and carl need at least 1500 ms to get into the room, so ben, who isn't held up, can be
  // there first.
  for (const { media } of [anna, carl]) {
    const enter = media.enter.bind(media);
    vi.spyOn(media, "enter").mockImplementation(async (room) => {
      await new Promise((resolve) => setTimeout(resolve, 1500));
      await enter(room);
    });
  }
  act(anna, ["calls", "team", ["ben", "carl", "dora"], VOICE, {}]);
  await vi.advanceTimersByTimeAsync(100);
  act(ben, ["accept"]);
  act(carl, ["accept"]);
  await vi.advanceTimersByTimeAsync(500);
  // This comes 600 ms after the call was placed, when the other two can't be inside yet. The room
  // is empty for a while although people are on their way into it, and neither of them may take
  // that for the end.
  act(ben, ["hangup"]);
  await vi.advanceTimersByTimeAsync(5000);

  // Ben doesn't appear at anna's side at all, as he left before she came in. Dora's phone still
  // rings after 5.6 seconds, so his leaving hasn't called off her invitation.
  expect(describeEvents(anna)).toBe("USER_ENTER carl, ON_CALL_BEGIN");
  expect(describeEvents(carl)).toBe("ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna");
  expect(describeEvents(dora)).toBe("ON_CALL_RECEIVED anna");
});

test.each<Deed>([
  ["join", ""],
  ["joinInGroupCall", { int_room_id: 0, str_room_id: "" }, "team", VOICE],
])("nobody joins a call without its room (%s)", async (...deed) => {
  const world = new CallWorld(
    () => 0,
    () => 0,
  );
  const anna = startDevice(world, "anna");
  await anna.logIn();

  // Asked directly, since act would swallow the refusal that is expected here. It is awaited with
  // the clock standing still, so it must come without a timer. The cast is needed because a deed
  // may also be something that happens to the device, which is no request.
  await expect(anna.ask(...(deed as CallRequest))).rejects.toMatchObject({ code: -1202 });
});

test("an invitation that has waited for the log-in rings", async () => {
  const world = new CallWorld(
    () => 0,
    () => 0,
  );
  const [anna, ben] = ["anna", "ben"].map((userID) => startDevice(world, userID));
  // Anna has to be ready first, as she calls while ben is still logging in.
  await anna.logIn();
  const logIn = ben.chat.login.bind(ben.chat);
  // Once ben's chat has logged in, the call is placed and gets 10 ms to arrive before the log-in
  // is reported back to his device. The invitation thus falls into the gap between the two.
  vi.spyOn(ben.chat, "login").mockImplementation(async (user) => {
    await logIn(user);
    act(anna, ["calls", "", ["ben"], VOICE, {}]);
    await vi.advanceTimersByTimeAsync(10);
  });
  await ben.logIn();

  // No time passes after the log-in, so the waiting invitation must have been taken up by the end
  // of it.
  expect(describeEvents(ben)).toBe("ON_CALL_RECEIVED anna");
});

/** Whom the call screens show as being there. */
function findShown({ events }: Device): ReadonlySet<string> {
  // Replays the events from the start. The end of a call empties the set, or people from an
  // earlier call would count as present in the next. USER_ENTER ben, USER_ENTER carl and
  // USER_LEAVE carl leave ben alone in it.
  const shown = new Set<string>();
  for (const { name, contents } of events) {
    if (END_EVENTS.includes(name)) shown.clear();
    if (name === "USER_ENTER") shown.add(contents.userID as string);
    if (name === "USER_LEAVE") shown.delete(contents.userID as string);
  }
  return shown;
}

/** Calls that ring and don't end, or end twice. One may ring again when the user has been invited again. */
function findLooseEnds({ events }: Device): unknown[] {
  // With nothing but rings and ends left, the entry after each one shows what became of it.
  const steps = events.filter(({ name }) => ["ON_CALL_RECEIVED", ...END_EVENTS].includes(name));
  return steps.filter(({ name, contents: { callId } }, place) => {
    // Past the last entry this is undefined and belongs to no call, so a ring at the very end
    // counts as loose.
    const next = steps.at(place + 1);
    const isSameCall = next?.contents.callId === callId;
    const isNextAnEnd = END_EVENTS.includes(next?.name ?? "");
    // A ring is loose unless the same call comes next, with its end or a further ring. An end is
    // loose when another end of the same call follows. Ring 1, ring 2, end 2 gives ring 1; ring 1,
    // end 1, end 1 gives the first of the two ends.
    return END_EVENTS.includes(name) ? isNextAnEnd && isSameCall : !isSameCall;
  });
}

/**
 * Chat and media are made for each device, so one line can be cut while the other holds; the world
 * is what the devices have in common.
 */
function startDevice(world: CallWorld, userID: string): Device {
  return new Device(userID, new MemoryChat(world), new MemoryMedia(world));
}

/**
 * Returns at once, however long the deed takes. Lengths come in seconds and are turned into
 * milliseconds here: a cut of 4 is 4000.
 */
function act(device: Device, deed: Deed): void {
  switch (deed[0]) {
    case "disappear":
      return device.disappear();
    case "cut":
      return device.chat.cut(deed[1] * 1000);
    case "cutMedia":
      return device.media.cut(deed[1] * 1000);
    case "restart":
      return void device.media.restart(deed[1] * 1000);
    case "pretendToLeave":
      // Only the group hears this. The device isn't asked to hang up, so it stays in the call.
      return tellGroup(device, "hangup");
    case "inviteAgain":
      return tellGroup(device, "audioCall", [deed[1]]);
    default:
      // Random presses ask for things that may be refused. Without the empty catch a refusal would
      // be an unhandled rejection, which makes the test run fail.
      device.ask(...deed).catch(() => {});
  }
}

/** What a made-up client says of the call in which it is. */
function tellGroup(
  { userID, chat, events }: Device,
  command: CallContent["command"],
  inviteeList: readonly string[] = [],
): void {
  // The last call that began on this device, even if it has ended since. Without one the ID is
  // undefined.
  const callId = events.findLast(({ name }) => name === "ON_CALL_BEGIN")?.contents.callId as string;
  const room = { callId, roomId: 0, strRoomId: callId };
  // The starter is the device's own user, whoever began the call in truth. The call's ID serves as
  // the text ID of the room too, with 0 for the number.
  const content = { ...room, command, mediaType: VOICE, starter: userID, timeout: 30 } as const;
  // Goes straight into the chat, past the request methods of the device, and into the group team
  // whatever call it is. With no invitees it is a bare statement to the group.
  void chat.invite({ groupID: "team", inviteeList, content }).catch(() => {});
}

/**
 * A name added here vanishes from every text that describeEvents makes, and so from the
 * comparisons.
 */
const REPEATED_EVENTS = ["CALL_MESSAGE", "MESSAGE_SENT_BY_ME", "USER_AUDIO_AVAILABLE"];

function describeEvents({ events }: Device): string {
  return events
    .filter(({ name }) => !REPEATED_EVENTS.includes(name))
    .map(({ name, contents }) => {
      const { userID, userIDList, callerId, reason, duration, newCallType, code } = contents;
      // The order here fixes the order in the expected texts: reason before duration gives
      // CALLING_END hangup 5. Only undefined is left out, so a duration of 0 stays visible as
      // hangup 0. A list of users comes out with commas.
      return [name, userID, userIDList, callerId, reason, duration, newCallType, code]
        .filter((part) => part !== undefined)
        .join(" ");
    })
    .join(", ");
}

function describeLines({ lines }: CallWorld): string {
  return lines
    .map(({ from, action, content }) => {
      // Answers to an invitation share its command, audioCall or videoCall, so the action tells
      // them apart: invite, accept, cancel. For other commands the command itself is shown, with
      // the duration if there is one: anna hangup 5, ben switchToVideo.
      const isInvitation = content.command.endsWith("Call");
      return [from, isInvitation ? action : content.command, content.duration]
        .filter((part) => part !== undefined)
        .join(" ");
    })
    .join(", ");
}
