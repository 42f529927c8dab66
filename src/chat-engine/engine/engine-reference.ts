import type { QEPChatEngine } from "./chat-engine.ts";

let engine: QEPChatEngine | undefined;

/** Called by the engine when it is made. It mounts the services, so they cannot import it in turn. */
export function setEngine(made: QEPChatEngine): void {
  engine = made;
}

/** What the engine's services and display models have in common: their way to the engine. */
export class EngineServiceBase {
  getEngine(): QEPChatEngine {
    if (!engine) throw new Error("The chat engine is not loaded: import it through its door.");

    return engine;
  }

  /** In milliseconds, for the age of what others have sent: the device's clock may be wrong. */
  protected getServerTime(): number {
    return this.getEngine().chat?.getServerTime() ?? Date.now();
  }
}
