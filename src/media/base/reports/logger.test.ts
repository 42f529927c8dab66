/*
 * Writes one line through a child logger and checks both ways out, the record on the internal bus
 * and the console call. Secrets, a long embedded picture and a track object must appear in neither
 * as they are.
 */
import { afterEach, expect, test, vi } from "vitest";

import { INNER_EVENT, innerEmitter } from "../internal-events.ts";
import { loggerManager, type LogRecord } from "./logger.ts";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

class LiveTrack {
  readonly kind = "video";
  readonly label = "Camera";
}

test("a line names its component and keeps secrets, embedded pictures and live tracks to itself", () => {
  vi.stubGlobal("MediaStreamTrack", LiveTrack);
  const consoleInfo = vi.spyOn(console, "info").mockImplementation(() => {});
  const records: LogRecord[] = [];
  innerEmitter.on(INNER_EVENT.LOG, ({ log }) => records.push(log));

  const room = loggerManager.createLogger({ id: "r1", userId: "anna", sdkAppId: 1 });
  const proxy = { turnServer: { url: "relay", credential: "secret" } };
  // The prefix has 22 characters, so with the 5000 behind it the line reports 5022.
  const picture = `data:image/png;base64,${"A".repeat(5000)}`;
  room
    .createChild({ id: "vt", remoteUserId: "ben", type: "main" })
    .info("enter", { userSig: "secret", proxy, picture, track: new LiveTrack() });

  // The child has no user or app of its own; both come from the room's logger, which makes the
  // line private.
  expect(records).toMatchObject([{ userId: "anna", sdkAppId: 1, forAllJoinedClients: false }]);
  expect(records[0]?.log).toMatch(
    /^\[\d\d:\d\d:\d\d:\d{3}\] <INFO> \[r1\/vt ben main\] enter \{"userSig":"hided","proxy":\{"turnServer":\{"url":"relay","credential":"hided"\}\},"picture":"data:image\/png \(5022 characters\)","track":"video track Camera"\}$/,
  );
  expect(JSON.stringify(consoleInfo.mock.calls)).not.toMatch(/secret|AAAA/);
  expect(consoleInfo.mock.lastCall?.at(-1)).toMatchObject({ track: "video track Camera" });
  // Hiding works on a copy: the caller's object keeps its credential.
  expect(proxy.turnServer.credential).toBe("secret");
});
