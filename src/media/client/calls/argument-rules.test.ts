// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import { validateArgs, type CheckedClient } from "./argument-check.ts";
import { ApiRules } from "./argument-rules.ts";

const entrance = { sdkAppId: 1, userId: "anna", userSig: "secret" };
const bytes = (length: number) => new ArrayBuffer(length);

/**
 * The room is an empty object, so isJoined and isJoining read as undefined and count as false.
 */
const outside = createClient({});
/**
 * A viewer in a live room that has a text name. Ben publishes only the auxiliary picture, so "sub"
 * passes for him and "main" gives 5103, while Eve is missing from the map and gives 5102.
 */
const inside = createClient({
  isJoined: true,
  useStringRoomId: true,
  roomId: "garden",
  scene: "live",
  role: "audience",
  remotePublishedUserMap: new Map([
    ["ben", { muteState: { videoAvailable: false, hasAuxiliary: true } }],
  ]),
});
/**
 * Neither the scene nor the role matches what sendCustomMessage refuses, so this client gets past
 * the role check, which the accepted message below needs.
 */
const speaker = createClient({ isJoined: true, scene: "rtc", role: "anchor" });

function createClient(room: object): CheckedClient {
  const _log = loggerManager.createLogger({ id: "test" });
  // The cast goes through unknown because the object holds just the fields these checks need, not
  // a whole client.
  return { _name: "QVMR", _log, room, _plugins: new Map() } as unknown as CheckedClient;
}

function check(client: CheckedClient, fnName: keyof typeof ApiRules, args: unknown[]): void {
  validateArgs(client, ApiRules[fnName], args, fnName);
}

// Several rows sit on the edge of what is allowed: 4,294,967,294 is the largest numeric room, a
// roomId of 0 counts as not given beside a text name of 64 characters, and exactly 1000 bytes fit
// in a message.
test.each([
  ["enterRoom", outside, [{ ...entrance, roomId: 4_294_967_294 }]],
  ["enterRoom", outside, [{ ...entrance, roomId: 0, strRoomId: "a".repeat(64) }]],
  ["enterRoom", outside, [{ ...entrance, strRoomId: "a", proxy: { turnServer: [{}] } }]],
  ["startLocalVideo", outside, [{ view: null, option: { mirror: "both" } }]],
  ["startLocalAudio", outside, []],
  ["startRemoteVideo", inside, [{ userId: "ben", streamType: "sub" }]],
  ["stopRemoteVideo", inside, [{ userId: "*" }]],
  ["sendCustomMessage", speaker, [{ cmdId: 10, data: bytes(1000) }]],
] as const)("%s takes what is right (%#)", (fnName, client, args) => {
  // The rows are readonly because of "as const", so they are copied into the mutable array that
  // check asks for.
  expect(() => check(client, fnName, [...args])).not.toThrow();
});

// Each text is just a fragment of the message. Some rows also pin the order of checks: outside a
// room, "host" gives 5005 and not 5101, so the listed values are compared before validate looks at
// the room.
test.each([
  ["enterRoom", outside, [{}], 5001, "'sdkAppId' is a required param"],
  ["enterRoom", outside, [{ ...entrance, sdkAppId: 0 }], 5003, "'sdkAppId' cannot be '0'"],
  ["enterRoom", outside, [{ ...entrance, userId: "  " }], 5003, "userId"],
  ["enterRoom", outside, [{ ...entrance, userSig: 5 }], 5002, "must be type of string"],
  ["enterRoom", outside, [{ ...entrance, roomId: 0 }], 5015, "at least one of"],
  ["enterRoom", outside, [{ ...entrance, roomId: "123" }], 5016, "parseInt"],
  ["enterRoom", outside, [{ ...entrance, roomId: 4_294_967_295 }], 5013, "integer"],
  ["enterRoom", outside, [{ ...entrance, strRoomId: "a/b" }], 5012, "strRoomId"],
  ["enterRoom", inside, [{ ...entrance, strRoomId: "a" }], 5104, "already"],
  ["switchRoom", inside, [{ userSig: "s", strRoomId: "garden" }], 5020, "same"],
  ["switchRoom", inside, [{ userSig: "s", roomId: 5 }], 5019, "strRoomId"],
  ["switchRole", outside, ["host"], 5005, "anchor|audience"],
  ["switchRole", outside, ["anchor"], 5101, "not enter room"],
  ["startLocalVideo", outside, [{ view: 5 }], 5002, "string|HTMLElement|null|array"],
  ["startLocalVideo", outside, [{ view: "nowhere" }], 5009, "'view' is not found"],
  ["startLocalVideo", outside, [{ view: ["nowhere"] }], 5004, "view[0]"],
  ["startRemoteVideo", inside, [{ userId: "eve", streamType: "main" }], 5102, "eve"],
  ["startRemoteVideo", inside, [{ userId: "ben", streamType: "main" }], 5103, "main video"],
  ["stopRemoteVideo", inside, [{ userId: "ben" }], 5014, "streamType"],
  ["sendCustomMessage", speaker, [{ cmdId: 11, data: bytes(1) }], 5008, "cmdId"],
  ["sendCustomMessage", speaker, [{ cmdId: 1, data: bytes(1001) }], 5018, "1000"],
  ["sendCustomMessage", inside, [{ cmdId: 1, data: bytes(1) }], 5107, "audience"],
] as const)("%s refuses what is wrong (%#)", (fnName, client, args, extraCode, text) => {
  expect(() => check(client, fnName, [...args])).toThrow(
    expect.objectContaining({ extraCode, message: expect.stringContaining(text) as string }),
  );
});

test("a small picture that is larger than the big one is left out", () => {
  vi.stubGlobal("HTMLCanvasElement", { prototype: { captureStream: () => {} } });
  const option = { profile: "240p", small: "720p" };
  // The check alters the option object it is given instead of throwing, so each case needs a copy
  // of its own. Beside a big picture of 240p, 720p is dropped and 120p stays.
  const wrong = { option: { ...option } };
  const right = { option: { ...option, small: "120p" } };
  check(outside, "startLocalVideo", [wrong]);
  check(outside, "startLocalVideo", [right]);
  expect(wrong.option).toEqual({ profile: "240p" });
  expect(right.option.small).toBe("120p");
});
