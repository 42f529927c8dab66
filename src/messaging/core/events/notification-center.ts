import type { ProtocolData } from "../packets/packet.ts";
import { EventEmitter, type EventListener } from "./event-emitter.ts";
import type { EventContents, EventListenerOf, EventName } from "./event-contents.ts";
import { InnerEvent, InnerEventSubType, ServerPushCommand } from "./event-names.ts";
import type {
  InnerEventContents,
  InnerEventListener,
  InnerEventName,
  PushContents,
  PushListener,
} from "./inner-event-contents.ts";
import { getPushSubTypes } from "./push-subtypes.ts";

/** Made once: a text that is put together anew has to be hashed before it is found. */
const PUSH_EVENTS = Object.fromEntries(
  Object.values(InnerEventSubType).map((kind) => [kind, `${InnerEvent.MESSAGE_PUSH}:${kind}`]),
);

/**
 * The arguments that name an event and its listener: a message push also its kind, an error its code. With a filter
 * the listener hears only what that answers with true.
 */
interface Subscribe {
  <Name extends InnerEventName>(
    event: Name,
    handler: InnerEventListener<Name>,
    context?: unknown,
    filter?: InnerEventListener<Name>,
  ): void;
  <Kind extends keyof PushContents>(
    event: typeof InnerEvent.MESSAGE_PUSH,
    kind: Kind,
    handler: PushListener<Kind>,
    context?: unknown,
    filter?: PushListener<Kind>,
  ): void;
  (
    event: typeof InnerEvent.ERROR,
    errorCode: number,
    handler: InnerEventListener<typeof InnerEvent.ERROR>,
    context?: unknown,
    filter?: InnerEventListener<typeof InnerEvent.ERROR>,
  ): void;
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

  readonly subscribeInnerEvent: Subscribe = (event: string, ...rest: unknown[]): void => {
    this.innerEmitter.on(...readSubscription(event, rest));
  };

  readonly unSubscribeInnerEvent: Subscribe = (event: string, ...rest: unknown[]): void => {
    const [name, handler, context] = readSubscription(event, rest);
    this.innerEmitter.off(name, handler, context);
  };

  emitInnerEvent<Name extends InnerEventName>(
    event: Name,
    ...contents: undefined extends InnerEventContents[Name]
      ? [content?: InnerEventContents[Name]]
      : [content: InnerEventContents[Name]]
  ): void {
    const content = contents[0];
    this.innerEmitter.emit(event, content);

    if (event === ServerPushCommand.ERROR) {
      const { errorCode } = content as InnerEventContents["error"];
      this.innerEmitter.emit(`${event}:${errorCode}`, content);
    } else if (
      event === ServerPushCommand.SERVER_PUSH_MESSAGE ||
      event === ServerPushCommand.SERVER_PUSH_MESSAGE_MULTIPLE
    ) {
      this.emitPushedItems(content);
    }
  }

  /** The service decides what it sends: only who listens for a command knows what its frames hold. */
  emitPush(packet: ProtocolData): void {
    this.emitInnerEvent(packet.head.servcmd as typeof InnerEvent.MESSAGE_PUSH, packet as never);
  }

  subscribeOuterEvent<Name extends EventName>(
    event: Name,
    handler: EventListenerOf<Name>,
    context?: unknown,
  ): void {
    this.outerEmitter.on(event, handler, context);
  }

  /** The application's own listeners stay when the client ends, and hear the next one. */
  subscribeApplication<Name extends EventName>(
    event: Name,
    handler: EventListenerOf<Name>,
    context?: unknown,
  ): void {
    this.outerEmitter.onForGood(event, handler, context);
  }

  unSubscribeOuterEvent<Name extends EventName>(
    event: Name,
    handler?: EventListenerOf<Name>,
    context?: unknown,
  ): void {
    this.outerEmitter.off(event, handler, context);
  }

  emitOuterEvent<Name extends EventName>(event: Name, content: EventContents[Name]): void {
    this.outerEmitter.emit(event, content);
  }

  getOuterEventEmitter(): EventEmitter {
    return this.outerEmitter;
  }

  /** Nothing that was subscribed before hears anything again. */
  rest(): void {
    this.innerEmitter.removeAllListeners();
    this.outerEmitter.removeAllListeners();
  }

  /** The parts of an ended client hear nothing again. */
  forgetClient(): void {
    this.innerEmitter.removeAllListeners();
    this.outerEmitter.removePassingListeners();
  }

  private emitPushedItems(packet: unknown): void {
    const body = (packet as { body?: { Flag?: unknown; EventArray?: unknown } }).body;
    if (!Array.isArray(body?.EventArray)) return;

    for (let index = 0; index < body.EventArray.length; index++) {
      const item = body.EventArray[index];
      // The push is already acknowledged: one broken item must not cost the items behind it.
      try {
        item.Flag = body.Flag;
        const subTypes = getPushSubTypes(item);
        if (subTypes.length === 0) console.warn(`Unknown push: ${Object.keys(item)}`);
        for (const subType of subTypes) this.innerEmitter.emit(PUSH_EVENTS[subType], item);
      } catch (error) {
        console.warn(`A pushed item could not be read and is left out: ${String(error)}`);
      }
    }
  }
}

function readSubscription(event: string, rest: readonly unknown[]) {
  const hasSubType = typeof rest[0] !== "function";
  const [handler, context, filter] = hasSubType ? rest.slice(1) : rest;
  const name = hasSubType ? `${event}:${rest[0]}` : event;
  return [name, handler as EventListener, context, filter as EventListener | undefined] as const;
}
