import { ERROR_CODE, type ChatInstance, type PluginOperations } from "#messaging";

import type { QEPStore } from "../store/store.ts";
import { EngineServiceBase } from "./engine-reference.ts";
import { EngineErrorCode } from "./error-codes.ts";
import { untilAnswered } from "./until-answered.ts";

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

  /** For what no user asks for again. It ends with the user's log-in. */
  protected untilAnswered<Answer>(request: () => Promise<Answer>): Promise<Answer> {
    const userID = this.getEngine().getMyUserID();
    return untilAnswered(request, () => this.getEngine().getMyUserID() === userID);
  }
}
