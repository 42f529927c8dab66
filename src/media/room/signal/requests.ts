import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { runWithRetry } from "../../base/retry.ts";
import { waitFor } from "../../base/waiting.ts";
import type { SignalCommand } from "../../protocol/index.ts";
import { longestWaits } from "../connection-rules.ts";
import { SignalChannelEvent, type SignalResponse, type SignalResponseEvent } from "./commands.ts";
import type { SignalChannel } from "./signal-channel.ts";

export interface SignalRequest<Event extends SignalResponseEvent = SignalResponseEvent> {
  command: SignalCommand;
  /** A function is asked at the moment of sending. */
  data?: object | (() => object);
  responseCommand: Event;
  /** In milliseconds; `longestWaits.answer` when not given. */
  timeout?: number;
  commandDesc?: string;
  enableLog?: boolean;
  addReceiveTime?: boolean;
}

export interface RepeatedSignalRequest<
  Event extends SignalResponseEvent = SignalResponseEvent,
> extends SignalRequest<Event> {
  retries?: number;
  retryTimeout?: number;
  /** What isn't true any more is not repeated. */
  isOutdated?: () => boolean;
}

/** What requests have to know of the line that carries them. */
interface LineState {
  /** Another one after each loss. */
  getSocket(): WebSocket | undefined;
  /** Whether it is lost and on its way back. */
  isReconnecting(): boolean;
  /** Whether anything sent over it still has a purpose. */
  isNeeded(): boolean;
}

/** What the room asks the service over a signal channel: each request finds its own answer, or fails. */
export class SignalRequests {
  constructor(
    private readonly channel: SignalChannel,
    private readonly line: LineState,
    private readonly log: ScopedLogger,
  ) {}

  /** Fails without an answer in time, and when the channel is closed; at once with `isLostWithLine` when there is a new line. */
  async ask<Event extends SignalResponseEvent>(
    {
      command,
      data,
      responseCommand,
      timeout = longestWaits.answer,
      commandDesc,
      enableLog = true,
      addReceiveTime = false,
    }: SignalRequest<Event>,
    isLostWithLine = false,
  ): Promise<SignalResponse<Event>> {
    const createTimeoutError = () => {
      const message = composeErrorMessage({
        key: "API_CALL_TIMEOUT",
        data: { commandDesc, command },
      });
      const error = new CoreRtcError({ code: CoreErrorCode.API_CALL_TIMEOUT, message });
      if (enableLog) this.log.warn(error);
      return error;
    };
    const seq = this.channel.send(command, typeof data === "function" ? data() : data);
    const response = await waitFor(this.channel, responseCommand, {
      // Others may wait for the answer to the same command.
      isAwaited: (answer) => answer.data.seq === seq,
      timeout: { ms: timeout, createError: createTimeoutError },
      failOn: {
        [SignalChannelEvent.CLOSED]: () => createAbortError(command),
        [SignalChannelEvent.ONLINE]: () => isLostWithLine && createLossError(command),
      },
    });
    if (addReceiveTime) response.data.receiveTime = Date.now();
    return response as SignalResponse<Event>;
  }

  /** Each attempt says how things stand by then. An answer that is lost with the line costs none of them. */
  askRepeatedly<Event extends SignalResponseEvent>({
    retries = 0,
    retryTimeout = 0,
    isOutdated = () => false,
    ...request
  }: RepeatedSignalRequest<Event>): Promise<SignalResponse<Event>> {
    const { command, commandDesc } = request;
    const send = runWithRetry({
      retryFunction: () => this.askOverLosses(request, isOutdated),
      settings: { retries, timeout: retryTimeout },
      onError: ({ error, retry, reject }) => {
        const isAborted = hasCode(error, CoreErrorCode.API_CALL_ABORTED);
        if (!this.line.isNeeded() || isAborted || isOutdated()) reject(error);
        else retry();
      },
      onRetrying: (count) =>
        this.log.warn(`${commandDesc ?? command} timeout observed, retrying [${count}/${retries}]`),
    });
    return send();
  }

  /** What is lost with the line goes out again as soon as the line is back. */
  private async askOverLosses<Event extends SignalResponseEvent>(
    request: SignalRequest<Event>,
    isOutdated: () => boolean,
  ): Promise<SignalResponse<Event>> {
    const { line } = this;
    const { command } = request;
    for (let isLate = line.isReconnecting(); ; isLate = true) {
      if (line.isReconnecting()) await this.waitUntilOnline(command);
      if (isLate && isOutdated()) throw createAbortError(command);

      const socket = line.getSocket();
      try {
        return await this.ask(request, true);
      } catch (error) {
        const isAnswerLost = hasCode(error, CoreErrorCode.API_CALL_TIMEOUT);
        if (!isAnswerLost || line.getSocket() === socket) throw error;
      }
    }
  }

  private async waitUntilOnline(command: SignalCommand): Promise<void> {
    await waitFor(this.channel, SignalChannelEvent.ONLINE, {
      failOn: { [SignalChannelEvent.CLOSED]: () => createAbortError(command) },
    });
  }
}

export function createAbortError(action: string): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.API_CALL_ABORTED,
    message: `${action} aborted due to connection closed`,
  });
}

/** There is no answer to wait for any more. */
function createLossError(action: string): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.API_CALL_TIMEOUT,
    message: `${action} was lost with the connection`,
  });
}

function hasCode(error: unknown, code: number): boolean {
  return error instanceof CoreRtcError && error.code === code;
}
