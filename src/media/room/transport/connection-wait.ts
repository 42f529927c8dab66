/*
 * Gives several callers one shared promise for the moment a connection works. The first join
 * starts a timer and listens for the room being left; succeed, fail, the timer or the leaving
 * settles it, and the next join starts afresh. The helpers below build the errors for a timeout
 * and an abort.
 */
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import { longestWaits } from "../connection-rules.ts";
import type { Room } from "../room.ts";

interface PendingWait {
  readonly promise: Promise<void>;
  readonly settle: (error?: CoreRtcError) => void;
}

/** The wait until a connection works, shared by all who need it. It ends after a while, and when the room is left. */
export class ConnectionWait {
  private pending: PendingWait | undefined;

  constructor(
    private readonly room: Room,
    private readonly onTimeout: () => void,
  ) {}

  join(): Promise<void> {
    this.pending ??= this.start();
    return this.pending.promise;
  }

  /**
   * Does nothing if nobody is waiting; success is not remembered for a later join.
   */
  succeed(): void {
    this.pending?.settle();
  }

  fail(error: CoreRtcError): void {
    this.pending?.settle(error);
  }

  private start(): PendingWait {
    let settle!: PendingWait["settle"];
    const promise = new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => {
        // Runs before the promise rejects, so the owner has reacted by the time the waiting
        // callers go on.
        this.onTimeout();
        settle(createConnectionTimeout());
      }, longestWaits.mediaConnection);
      const handleLeave = ({ room }: { room: Room }) => {
        // The emitter is shared by all rooms, so leaving another room must not end this wait.
        if (room === this.room) settle(createConnectionAbort("leave room"));
      };
      innerEmitter.on(INNER_EVENT.LEAVE_SUCCESS, handleLeave);

      // Assigned while the Promise constructor runs, which is synchronous, so it is set before
      // start returns.
      settle = (error) => {
        clearTimeout(timer);
        innerEmitter.off(INNER_EVENT.LEAVE_SUCCESS, handleLeave);
        // Cleared before settling, so a caller that joins again gets a new wait.
        this.pending = undefined;
        if (error) reject(error);
        else resolve();
      };
    });
    return { promise, settle };
  }
}

export function createConnectionTimeout(): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.API_CALL_TIMEOUT,
    message: "connection timeout",
  });
}

export function createConnectionAbort(reason: string): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.API_CALL_ABORTED,
    message: composeErrorMessage({ key: "CONNECTION_ABORTED", data: { reason } }),
  });
}

export function isAbort(error: unknown): boolean {
  return error instanceof CoreRtcError && error.code === CoreErrorCode.API_CALL_ABORTED;
}
