import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { CallWorld } from "../testing/call-world.ts";
import { Device } from "../testing/device.ts";

const VOICE = 1;
const VIDEO = 2;
const STEP_MS = 1000;

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

/** What a device is asked for, or a pause in seconds. */
type Step = number | readonly [device: string, operation: string, ...args: unknown[]];

interface Flow {
  readonly name: string;
  readonly steps: readonly Step[];
  /** What each device has told, without what comes again and again. */
  readonly told: Readonly<Record<string, string>>;
  /** What stands in the chats. */
  readonly lines: string;
}

const callBen = ["anna", "calls", "", ["ben"], VOICE, {}] as const;
const callTeam = ["anna", "calls", "team", ["ben", "carl"], VOICE, {}] as const;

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
    name: "answered on one of two devices",
    steps: [callBen, ["ben", "accept"], ["ben", "hangup"]],
    told: {
      anna: "USER_ENTER ben, ON_CALL_BEGIN, CALLING_END hangup 0",
      ben: "ON_CALL_RECEIVED anna, ON_CALL_BEGIN, USER_ENTER anna, CALLING_END hangup 0",
      "ben 2": "ON_CALL_RECEIVED anna, ON_CALL_NOT_CONNECTED handledElsewhere",
    },
    lines: "anna invite, ben accept, ben hangup 0",
  },
];

test.each(flows)("a call that is $name", async ({ steps, told, lines }) => {
  const world = new CallWorld();
  world.groups.set("team", ["anna", "ben", "carl"]);
  const devices = new Map<string, Device>();
  const names = new Set(["anna", "ben", "carl", ...Object.keys(told)]);
  for (const name of names) devices.set(name, new Device(world, name.split(" ")[0]));
  await Promise.all([...devices.values()].map((device) => device.logIn()));

  for (const step of steps) {
    if (typeof step === "number") {
      await vi.advanceTimersByTimeAsync(step * 1000);
      continue;
    }
    const [name, operation, ...args] = step;
    devices
      .get(name)!
      .ask(operation, ...args)
      .catch(() => {});
    await vi.advanceTimersByTimeAsync(STEP_MS);
  }
  await vi.advanceTimersByTimeAsync(STEP_MS);

  for (const [name, expected] of Object.entries(told)) {
    expect(describeEvents(devices.get(name)!), name).toBe(expected);
  }
  expect(describeLines(world)).toBe(lines);
});

const REPEATED_EVENTS = ["CALL_MESSAGE", "MESSAGE_SENT_BY_ME"];

function describeEvents({ events }: Device): string {
  return events
    .filter(({ name }) => !REPEATED_EVENTS.includes(name))
    .map(({ name, contents }) => {
      const { userID, userIDList, callerId, reason, duration, newCallType, code } = contents;
      return [name, userID, userIDList, callerId, reason, duration, newCallType, code]
        .filter((part) => part !== undefined)
        .join(" ");
    })
    .join(", ");
}

function describeLines({ lines }: CallWorld): string {
  return lines
    .map(({ from, action, content }) => {
      const isInvitation = content.command.endsWith("Call");
      return [from, isInvitation ? action : content.command, content.duration]
        .filter((part) => part !== undefined)
        .join(" ");
    })
    .join(", ");
}
