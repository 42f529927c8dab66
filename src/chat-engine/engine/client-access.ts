import {
  ERROR_CODE,
  isLostLogin,
  isNetworkFailure,
  type ChatInstance,
  type PluginOperations,
} from "#messaging";
import { delay } from "es-toolkit";

import type { QEPStore } from "../store/store.ts";
import { EngineServiceBase } from "./engine-reference.ts";
import { EngineErrorCode } from "./error-codes.ts";

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 30_000;

/** The way of the engine's services to the messaging client, and to the store that they keep. */
export class ClientAccess extends EngineServiceBase {
  protected get client(): ChatInstance {
    const { chat } = this.getEngine();
    if (chat) return chat;

    const { code, message } = EngineErrorCode.NOT_INIT;
    throw Object.assign(new Error(message), { code });
  }

  protected get store(): QEPStore {
    return this.getEngine().QEPStore;
  }

  /** Calls an operation of a plug-in. Without the plug-in it fails as the client's own operations do. */
  protected ask<Name extends keyof PluginOperations>(
    name: Name,
    ...args: Parameters<PluginOperations[Name]>
  ): ReturnType<PluginOperations[Name]> {
    const { client } = this;
    const operation = (client as ChatInstance & Partial<PluginOperations>)[name];
    if (operation) return Reflect.apply(operation, client, args) as never;

    const error = new Error(`${name} failed: the messaging client has no plug-in for it.`);
    const code = ERROR_CODE.INVALID_OPERATION;
    throw Object.assign(error, { code, errorCode: code });
  }

  /**
   * For what no user asks for again: while the line is away or the log-in lost, it is tried until a service has answered,
   * and as long as the same user is there.
   */
  protected async untilAnswered<Answer>(request: () => Promise<Answer>): Promise<Answer> {
    const userID = this.getEngine().getMyUserID();
    for (let pause = FIRST_PAUSE_MS; ; pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
      try {
        return await request();
      } catch (error) {
        if (!isNetworkFailure(error) && !isLostLogin(error)) throw error;

        await delay(pause);
        if (this.getEngine().getMyUserID() !== userID) throw error;
      }
    }
  }
}
