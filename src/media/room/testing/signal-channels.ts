import { vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import { SignalChannel } from "../signal/signal-channel.ts";
import type { ScriptedMediaService } from "./scripted-media-service.ts";

export interface ChannelOptions {
  url?: string;
  /** Otherwise the room is on its way in. */
  isJoined?: boolean;
}

/** A channel to a scripted service. Its room does nothing by itself. */
export function createSignalChannel(
  service: ScriptedMediaService,
  { url = `ws://${service.host}`, isJoined = false }: ChannelOptions = {},
): SignalChannel {
  const room = {
    enableSPC: true,
    proxy_ws: "",
    scheduleResult: {},
    isJoining: !isJoined,
    isJoined,
    isLeft: false,
    syncUserList: vi.fn(),
    checkConnectionsToReconnect: vi.fn(),
    reJoin: vi.fn(),
    getLogger: () => loggerManager.createLogger({ id: "r" }),
  };
  return new SignalChannel({
    room: room as never,
    sdkAppId: 1,
    userId: "ben",
    userSig: "a secret",
    url,
    backupUrl: `ws://${service.host}`,
  });
}
