import type { PushItem, StreamBody } from "#messaging/protocol";

/** Who acts. */
export interface Caller {
  readonly userId: string;
  /** The logged-in client, or `NO_INSTANCE`. */
  readonly instanceId: number;
}

/** When the service acts for a user by itself, every instance of the user counts as another one. */
export const NO_INSTANCE = 0;

export interface PushOptions {
  /** Position of a one-to-one message: once an instance has confirmed it, it counts as delivered to the user. */
  readonly position?: number;
}

/** News for all instances of a user, all but one, or a single one. */
export interface Push extends PushOptions {
  readonly userId: string;
  readonly item: PushItem | StreamBody;
  readonly exceptInstanceId?: number;
  readonly onlyInstanceId?: number;
}

/** One request under way: who acts, and what others are told when the answer has left. */
export class Call implements Caller {
  readonly userId: string;
  readonly instanceId: number;
  readonly pushes: Push[] = [];

  constructor(caller: Caller) {
    this.userId = caller.userId;
    this.instanceId = caller.instanceId;
  }

  /** Tells every instance of a user, the acting one too when it is the caller's. */
  push(userId: string, item: PushItem, options?: PushOptions): void {
    this.pushes.push({ userId, item, ...options });
  }

  /** Tells the caller's other instances. */
  pushToOwnOthers(item: PushItem, options?: PushOptions): void {
    this.pushes.push({
      userId: this.userId,
      item,
      exceptInstanceId: this.instanceId,
      ...options,
    });
  }
}
