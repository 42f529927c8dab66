import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import type { IncomingSignalFrame, JoinAnswer } from "../../protocol/index.ts";
import { SignalChannelEvent, type SignalChannelEvents, SignalResponseEvent } from "./commands.ts";
import { createSetupError } from "./first-socket.ts";
import type { SignalChannel } from "./signal-channel.ts";

const SETUP_TIMEOUT_MS = 10_000;

interface Wait<Event extends keyof SignalChannelEvents> {
  event: Event;
  timeout: number;
  timeoutError: CoreRtcError;
  begin: (fail: (error: unknown) => void) => void;
}

/** Connects, and is done when the service has greeted the channel. */
export async function waitForSetup(channel: SignalChannel): Promise<void> {
  await waitFor(channel, {
    event: SignalChannelEvent.SETUP_SUCCESS,
    timeout: SETUP_TIMEOUT_MS,
    timeoutError: createSetupError("the service did not greet in time"),
    begin: (fail) => void channel.connect().catch(fail),
  });
}

/** The answer to a join is the next one that comes, whatever its number. */
export async function waitForJoinAnswer(
  channel: SignalChannel,
  timeout: number,
  ask: () => void,
): Promise<IncomingSignalFrame<JoinAnswer>> {
  const answer = await waitFor(channel, {
    event: SignalResponseEvent.JOIN_ROOM_RESULT,
    timeout,
    timeoutError: new CoreRtcError({
      code: CoreErrorCode.JOIN_ROOM_FAILED,
      message: composeErrorMessage({ key: "JOIN_ROOM_TIMEOUT" }),
    }),
    begin: ask,
  });
  return answer.data;
}

function waitFor<Event extends keyof SignalChannelEvents>(
  channel: SignalChannel,
  { event, timeout, timeoutError, begin }: Wait<Event>,
): Promise<SignalChannelEvents[Event][0]> {
  return new Promise((resolve, reject) => {
    const stopWaiting = () => {
      clearTimeout(timer);
      channel.off(event, handleEvent);
      channel.off(SignalChannelEvent.SETUP_FAILED, fail);
      channel.off(SignalChannelEvent.DISCONNECTED, handleLoss);
    };
    const handleEvent = (...[contents]: SignalChannelEvents[Event]) => {
      stopWaiting();
      resolve(contents);
    };
    const fail = (error: unknown) => {
      stopWaiting();
      reject(error);
    };
    const handleLoss = () => fail(createSetupError("the connection was lost"));

    const timer = setTimeout(() => fail(timeoutError), timeout);
    channel.on(event, handleEvent);
    channel.on(SignalChannelEvent.SETUP_FAILED, fail);
    channel.on(SignalChannelEvent.DISCONNECTED, handleLoss);
    begin(fail);
  });
}
