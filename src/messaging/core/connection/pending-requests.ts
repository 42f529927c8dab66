import { maxBy } from "es-toolkit";

import type { FailedRequest } from "../../records.ts";
import type { ProtocolData, SendOptions } from "../packets/packet.ts";
import { getSteadyTime } from "../timing/steady-clock.ts";

/** A user who waits for a message to leave sees a bad connection for as long before it counts as failed. */
const DEFAULT_REQUEST_TIMEOUT_MS = 30_000;

export interface PendingRequest {
  readonly resolve: (body: unknown) => void;
  readonly reject: (failure: FailedRequest) => void;
  /** When the request was sent last. */
  timestamp: number;
  readonly uplinkData: string;
  readonly timeout: number;
  readonly canResend: boolean;
  readonly requestHead: ProtocolData["head"];
  readonly shouldRejectOnError: boolean;
  /** The connection fell silent before the answer was there: perhaps it was too long for a slow line. */
  isAnswerLong: boolean;
}

/** The requests that wait for an answer, in the order in which they were sent. */
export class PendingRequests {
  private readonly requests = new Map<string, PendingRequest>();

  /** Resolves or rejects when the request is taken out and settled. */
  add(
    requestId: string,
    requestHead: ProtocolData["head"],
    uplinkData: string,
    {
      timeout = DEFAULT_REQUEST_TIMEOUT_MS,
      canResend = true,
      shouldRejectOnError = true,
    }: SendOptions,
  ): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.requests.set(requestId, {
        resolve,
        reject,
        timestamp: getSteadyTime(),
        uplinkData,
        timeout,
        canResend,
        requestHead,
        shouldRejectOnError,
        isAnswerLong: false,
      });
    });
  }

  get size(): number {
    return this.requests.size;
  }

  /** Takes out the request that an answer belongs to. */
  take({ seq, servcmd }: ProtocolData["head"]): PendingRequest | undefined {
    if (this.requests.size === 0) return undefined;

    const requestId = `${seq}${servcmd}`;
    const request = this.requests.get(requestId);
    if (request) this.requests.delete(requestId);
    if (request?.isAnswerLong) this.renew();
    return request;
  }

  /** Gives every request that may be sent again a fresh time limit, and its text; the others fail. */
  restart(failure: FailedRequest): string[] {
    this.rejectWhere((request) => !request.canResend, failure);
    return Array.from(this.requests.values(), (request) => {
      request.timestamp = getSteadyTime();
      return request.uplinkData;
    });
  }

  /**
   * All have the same time left. Behind a long answer they have waited for the line, and not for the service. When the
   * connection is lost, a later one must not be alone in being sent again, and overtake those before it.
   */
  renew(): void {
    for (const request of this.requests.values()) request.timestamp = getSteadyTime();
  }

  handleSilence(): void {
    for (const request of this.requests.values()) request.isAnswerLong = true;
  }

  /**
   * For how long an answer that is still coming in may keep the others from getting through. Whoever is logged in writes
   * meanwhile, and that must not fail before the connection is replaced.
   */
  getLongestWait(): number {
    const waiting = [...this.requests.values()].filter(({ isAnswerLong }) => isAnswerLong);
    const waits = waiting.map(({ timeout, requestHead }) =>
      requestHead.a2 ? Math.min(timeout, DEFAULT_REQUEST_TIMEOUT_MS) : timeout,
    );
    return Math.max(0, ...waits);
  }

  rejectLongest(failure: Omit<FailedRequest, "data">): void {
    const longest = maxBy([...this.requests.values()], ({ uplinkData }) => uplinkData.length);
    this.rejectWhere((request) => request === longest, failure);
  }

  /** Answers how many were rejected. */
  rejectWhere(
    isConcerned: (request: PendingRequest) => boolean,
    failure: Omit<FailedRequest, "data">,
  ): number {
    const concerned = [...this.requests].filter(([, request]) => isConcerned(request));
    for (const [requestId, request] of concerned) {
      this.requests.delete(requestId);
      request.reject({ ...failure, data: { requestId } });
    }
    return concerned.length;
  }
}
