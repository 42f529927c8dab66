/** A request, an answer or a push: one frame of the connection. */
export interface ProtocolData<Body = unknown> {
  readonly head: {
    readonly servcmd: string;
    readonly seq: number;
    readonly [field: string]: unknown;
  };
  readonly body: Body;
}

export interface SendOptions {
  /** `seq` and `servcmd` of the head written together. Without it nobody waits for an answer. */
  readonly requestId?: string;
  readonly timeout?: number;
  readonly canResend?: boolean;
  readonly shouldRejectOnError?: boolean;
}
