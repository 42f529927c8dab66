import { EventEmitter, type EventListener } from "./event-emitter.ts";
import { InnerEvent, InnerEventSubType, ServerPushCommand } from "./event-names.ts";
import { getPushSubTypes } from "./push-subtypes.ts";

interface FailedRequest {
  readonly errorCode: number;
}

/**
 * Where the client's parts tell each other what happened (inner events), and where the application
 * hears about it (outer events). Message pushes and errors are told a second time under finer names,
 * so that a listener names only the news that it wants.
 */
export class NotificationCenter {
  readonly InnerEventSubType = InnerEventSubType;

  private readonly innerEmitter = new EventEmitter();
  private readonly outerEmitter = new EventEmitter();

  subscribeInnerEvent(event: string, handler: EventListener, context?: unknown): void;
  subscribeInnerEvent(
    event: string,
    subType: string | number,
    handler: EventListener,
    context?: unknown,
  ): void;
  subscribeInnerEvent(event: string, ...rest: unknown[]): void {
    this.innerEmitter.on(...readSubscription(event, rest));
  }

  unSubscribeInnerEvent(event: string, handler: EventListener, context?: unknown): void;
  unSubscribeInnerEvent(
    event: string,
    subType: string | number,
    handler: EventListener,
    context?: unknown,
  ): void;
  unSubscribeInnerEvent(event: string, ...rest: unknown[]): void {
    this.innerEmitter.off(...readSubscription(event, rest));
  }

  emitInnerEvent(event: string, payload?: unknown): void {
    this.innerEmitter.emit(event, payload);

    if (event === ServerPushCommand.ERROR) {
      this.innerEmitter.emit(`${event}:${(payload as FailedRequest).errorCode}`, payload);
    } else if (
      event === ServerPushCommand.SERVER_PUSH_MESSAGE ||
      event === ServerPushCommand.SERVER_PUSH_MESSAGE_MULTIPLE
    ) {
      this.emitPushedItems(payload);
    }
  }

  subscribeOuterEvent(event: string, handler: EventListener, context?: unknown): void {
    this.outerEmitter.on(event, handler, context);
  }

  unSubscribeOuterEvent(event: string, handler?: EventListener, context?: unknown): void {
    this.outerEmitter.off(event, handler, context);
  }

  emitOuterEvent(event: string, payload?: unknown): void {
    this.outerEmitter.emit(event, payload);
  }

  getOuterEventEmitter(): EventEmitter {
    return this.outerEmitter;
  }

  /** Nothing that was subscribed before hears anything again. */
  rest(): void {
    this.innerEmitter.clear();
    this.outerEmitter.clear();
  }

  private emitPushedItems(packet: unknown): void {
    const body = (packet as { body?: { Flag?: unknown; EventArray?: unknown } }).body;
    if (!Array.isArray(body?.EventArray)) return;

    for (const item of body.EventArray) {
      // The push is already acknowledged: one broken item must not cost the items behind it.
      try {
        item.Flag = body.Flag;
        for (const subType of getPushSubTypes(item)) {
          this.innerEmitter.emit(`${InnerEvent.MESSAGE_PUSH}:${subType}`, item);
        }
      } catch (error) {
        console.warn(`A pushed item could not be read and is left out: ${String(error)}`);
      }
    }
  }
}

function readSubscription(event: string, rest: readonly unknown[]) {
  const hasSubType = typeof rest[0] !== "function";
  const [handler, context] = hasSubType ? rest.slice(1) : rest;
  return [hasSubType ? `${event}:${rest[0]}` : event, handler as EventListener, context] as const;
}
