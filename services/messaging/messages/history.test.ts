/*
 * Reads a one-to-one history of ten numbered messages in pages of four and compares the joined
 * texts, so that a gap, a repetition or a wrong order shows in a single string. The cases cover
 * both directions, the ends of the history and a page size below one. Further tests follow the
 * returned keys from page to page and clear the history for one of the two users.
 */
import { HistoryDirection, type C2cHistoryRequest } from "#messaging/protocol";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { createTestMessaging, textsOf, type TestMessaging } from "../../testing/test-messaging.ts";

const START = 1_800_000_000;
const { OLDER, NEWER } = HistoryDirection;

let messaging: TestMessaging;

/** Two messages in each of five seconds: "0" and "1", "2" and "3" … */
beforeAll(() => {
  // Fakes nothing but the date, which gives the messages their seconds; real timers go on running.
  vi.useFakeTimers({ toFake: ["Date"] });
  messaging = createTestMessaging("anna", "ben");
  for (let number = 0; number < 10; number++) {
    vi.setSystemTime((START + Math.floor(number / 2)) * 1000);
    // Ben writes 0, 3, 6 and 9, Anna the rest. Message 7 falls into second START + 3.
    messaging.say(number % 3 ? "anna" : "ben", number % 3 ? "ben" : "anna", String(number));
  }
});
afterAll(() => {
  vi.useRealTimers();
});

function page(request: Partial<C2cHistoryRequest>) {
  const { answer } = messaging.ask("anna", "openim.getroammsg", {
    Peer_Account: "ben",
    MaxCnt: 4,
    LastMsgTime: 0,
    MsgKey: "",
    GetDirection: OLDER,
    ...request,
  });
  return { ...answer, texts: textsOf(answer.MsgList).join("") };
}

describe("one-to-one history", () => {
  // START + 2 is the second of messages 4 and 5. Reading back from its end gives 2345, and reading
  // forward from START + 1 gives the same four.
  it.each([
    ["the newest", {}, "6789", 0],
    ["older ones, a second included", { LastMsgTime: START + 2 }, "2345", 0],
    ["older ones at the beginning", { LastMsgTime: START }, "01", 1],
    ["newer ones, a second included", { GetDirection: NEWER, LastMsgTime: START + 1 }, "2345", 0],
    ["newer ones at the end", { GetDirection: NEWER, LastMsgTime: START + 4 }, "89", 1],
    ["nothing beyond the end", { GetDirection: NEWER, LastMsgTime: START + 9 }, "", 1],
    ["one when none is asked for", { MaxCnt: -1 }, "9", 0],
  ] as const)("answers %s", (_case, request, texts, complete) => {
    expect(page(request)).toMatchObject({ texts, Complete: complete });
  });

  it.each([
    [OLDER, ["6789", "2345", "01"]],
    [NEWER, ["0123", "4567", "89"]],
  ])("leads from page to page in direction %i without a gap or a repetition", (direction, all) => {
    // The time 0 means the newest messages when reading back, so reading forward begins at START
    // instead.
    let last = page({ GetDirection: direction, LastMsgTime: direction === NEWER ? START : 0 });
    const pages = [last.texts];
    while (!last.Complete) {
      last = page({ GetDirection: direction, MsgKey: last.MsgKey, LastMsgTime: last.LastMsgTime });
      pages.push(last.texts);
    }
    expect(pages).toEqual(all);
  });

  // The request leaves out the direction, which reads back from the newest. Anna's page stays as
  // it was, since clearing concerns Ben's side alone.
  it("ends for a user where this user cleared it", () => {
    messaging.ask("ben", "recentcontact.clear_msg", {
      From_Account: "ben",
      Type: 1,
      To_Account: "anna",
    });
    const { answer } = messaging.ask("ben", "openim.getroammsg", {
      Peer_Account: "anna",
      MaxCnt: 4,
      LastMsgTime: 0,
      MsgKey: "",
    });
    expect(answer).toMatchObject({ MsgList: [], Complete: 1 });
    expect(page({}).texts).toBe("6789");
  });
});
