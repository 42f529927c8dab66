/*
 * Checks that asking for a reconnection before connect() was ever called does nothing and raises
 * no error.
 */
import { expect, test, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import type { Room } from "../room.ts";
import type { SignalChannel } from "../signal/signal-channel.ts";
import { SinglePeerConnection } from "./shared-connection.ts";

test("a connection that only begins isn't given up when somebody wants it anew", async () => {
  const getLogger = () => loggerManager.createLogger({ id: "room" });
  const connection = new SinglePeerConnection({
    room: { userId: "anna", sdkAppId: 1, getLogger } as Room,
    signalChannel: { isConnected: true } as SignalChannel,
  });
  const giveUp = vi.fn<() => void>();
  connection.on("error", giveUp);
  // Returns at its first check, because only connect() marks that the service has a place for this
  // client.
  await connection.startReconnection();
  expect(giveUp).not.toHaveBeenCalled();
});
