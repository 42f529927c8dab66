/*
 * Holds the two waits between opening a channel and being in a room: one for the greeting, one for
 * the join answer. Both start listening before they set off what leads to the answer, so an event
 * that comes at once isn't missed, and both end early on the same two failure events.
 */
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import { waitFor } from "../../base/waiting.ts";
import type { IncomingSignalFrame, JoinAnswer } from "../../protocol/index.ts";
import { longestWaits } from "../connection-rules.ts";
import { SignalChannelEvent, SignalResponseEvent } from "./commands.ts";
import { createSetupError } from "./first-socket.ts";
import type { SignalChannel } from "./signal-channel.ts";

/** Whatever is awaited, these end it. */
const FAILURES = {
  [SignalChannelEvent.SETUP_FAILED]: (error: CoreRtcError) => error,
  [SignalChannelEvent.DISCONNECTED]: () => createSetupError("the connection was lost"),
};

/** Connects, and is done when the service has greeted the channel. */
export async function waitForSetup(channel: SignalChannel): Promise<void> {
  const greeting = waitFor(channel, SignalChannelEvent.SETUP_SUCCESS, {
    timeout: {
      ms: longestWaits.greeting,
      createError: () => createSetupError("the service did not greet in time"),
    },
    failOn: FAILURES,
  });
  // connect() alone is done when a socket is open, before any greeting, so both are needed. The
  // first rejection wins: a failed setup ends this wait even while connect() goes on retrying.
  await Promise.all([greeting, channel.connect()]);
}

/** The answer to a join is the next one that comes, whatever its number. */
export async function waitForJoinAnswer(
  channel: SignalChannel,
  timeout: number,
  ask: () => void,
): Promise<IncomingSignalFrame<JoinAnswer>> {
  const answer = waitFor(channel, SignalResponseEvent.JOIN_ROOM_RESULT, {
    timeout: { ms: timeout, createError: createJoinTimeout },
    failOn: FAILURES,
  });
  ask();
  return (await answer).data;
}

function createJoinTimeout(): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.JOIN_ROOM_FAILED,
    message: composeErrorMessage({ key: "JOIN_ROOM_TIMEOUT" }),
  });
}
