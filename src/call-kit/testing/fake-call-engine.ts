import { Emitter } from "#common";
import type { EngineEvents } from "#call-engine";

import type { CallEngine, EngineEventHandlerOf, EngineEventName } from "../service/call-engine.ts";

type Operation = Exclude<keyof CallEngine, "on" | "off">;

/** Does what it is asked, and tells only what a test lets it tell. Each operation can be given another answer. */
export class FakeCallEngine {
  /** What has been asked, in order. */
  readonly asked: [operation: string, ...args: unknown[]][] = [];
  readonly cloud = Object.assign(new Emitter<Record<string, unknown[]>>(), {
    muteAllRemoteAudio: async () => {},
  });
  readonly answers: { [Name in Operation]?: () => unknown } = {
    calls: () => Promise.resolve({ code: 0, data: { roomID: 0, strRoomID: "room" } }),
    getDeviceList: () => Promise.resolve([]),
    getDevicePermission: () => ({ audio: true, video: true }),
    getQVMRCloudInstance: () => this.cloud,
    getKov: () => undefined,
  };
  private readonly handlers = new Map<string, Set<(contents: never) => unknown>>();

  readonly engine = new Proxy({} as CallEngine, {
    get: (_target, name: string) => {
      if (name === "on") return this.on;
      if (name === "off") return this.off;
      // What is awaited must not seem to be a promise.
      if (name === "then") return undefined;

      return (...args: unknown[]) => {
        this.asked.push([name, ...args]);
        return (this.answers[name as Operation] ?? (() => Promise.resolve({ code: 0 })))();
      };
    },
  });

  /** Ends when everything that follows from it is done. */
  async tell<Name extends EngineEventName>(
    event: Name,
    contents: EngineEvents[Name],
  ): Promise<void> {
    for (const handler of this.handlers.get(event) ?? []) handler(contents as never);
    await settle();
  }

  /** Leaves out what is only asked for, such as lists of devices. */
  takeAsked(): string[] {
    const names = this.asked.splice(0).map(([name]) => name);
    return names.filter((name) => !name.startsWith("get"));
  }

  private readonly on = <Name extends EngineEventName>(
    event: Name,
    handler: EngineEventHandlerOf<Name>,
  ): void => {
    const known = this.handlers.get(event) ?? new Set();
    this.handlers.set(event, known.add(handler));
  };

  private readonly off = <Name extends EngineEventName>(
    event: Name,
    handler: EngineEventHandlerOf<Name>,
  ): void => {
    this.handlers.get(event)?.delete(handler);
  };
}

/** Lets all promises go on that wait for nothing from outside. */
export async function settle(): Promise<void> {
  for (let turn = 0; turn < 50; turn++) await Promise.resolve();
}
