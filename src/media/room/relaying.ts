import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { ANSWER_OF_COMMAND, SignalCommand } from "../protocol/index.ts";
import type { Room } from "./room.ts";
import {
  getSignalEvent,
  type SignalResponse,
  type SignalResponseEvent,
} from "./signal/commands.ts";

/** What a service may do with a room's streams, as time-outs call it. */
const RELAY_COMMANDS = {
  [SignalCommand.START_PUBLISHING]: "startPublishCDN",
  [SignalCommand.STOP_PUBLISHING]: "stopPublishCDN",
  [SignalCommand.START_PUSH_USER_CDN]: "startPublishCDN",
  [SignalCommand.STOP_PUSH_USER_CDN]: "stopPublishCDN",
  [SignalCommand.START_MCU_MIX]: "startMixTranscode",
  [SignalCommand.STOP_MCU_MIX]: "stopMixTranscode",
  [SignalCommand.START_PUBLISH_CDN_STREAM]: "startPublishCDNStream",
  [SignalCommand.UPDATE_PUBLISH_CDN_STREAM]: "updatePublishCDNStream",
  [SignalCommand.STOP_PUBLISH_CDN_STREAM]: "stopPublishCDNStream",
} as const;

/**
 * Asks the service to relay streams elsewhere, or to make one of several. Whoever asks reads in the
 * answer whether it does; there is none when the room is left meanwhile.
 */
export async function askToRelay(
  room: Room,
  command: keyof typeof RELAY_COMMANDS,
  data: object,
): Promise<SignalResponse | undefined> {
  try {
    return await room.requireSignalChannel().sendWaitForResponse({
      command,
      data,
      responseCommand: getSignalEvent(ANSWER_OF_COMMAND[command]!) as SignalResponseEvent,
      commandDesc: RELAY_COMMANDS[command],
    });
  } catch (error) {
    const code = error instanceof CoreRtcError ? error.code : undefined;
    if (code === CoreErrorCode.API_CALL_ABORTED) return undefined;
    throw error;
  }
}
