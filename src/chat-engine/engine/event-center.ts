import { notBuiltYet } from "./not-built-yet.ts";
import type { QEPChatEngine } from "./chat-engine.ts";

export type ClientEventHandler<Data = never> = (data: Data) => unknown;

/** Hands each event of the messaging client to the services that asked for it, in the order of their start. */
export class EventCenter {
  constructor(private readonly engine: QEPChatEngine) {}

  addEvent<Data>(_eventName: string, _handler: ClientEventHandler<Data>): void {
    throw notBuiltYet("EventCenter.addEvent", this.engine);
  }

  removeEvents(): void {
    throw notBuiltYet("EventCenter.removeEvents");
  }

  dispatch(_eventName: string, _data: unknown): void {
    throw notBuiltYet("EventCenter.dispatch");
  }

  bindIMEvents(): void {
    throw notBuiltYet("EventCenter.bindIMEvents");
  }

  unbindIMEvents(): void {
    throw notBuiltYet("EventCenter.unbindIMEvents");
  }
}
