import type { ChatInstance, PluginOperations } from "#messaging";

import type { MessageOperations } from "../messages/message-operations.ts";
import type { QEPStore } from "../store/store.ts";
import { EngineServiceBase } from "./engine-reference.ts";
import { EngineErrorCode } from "./error-codes.ts";

/** What the engine expects of plug-ins that are still to come. As soon as one is there, its own types hold. */
type ExpectedOperations = Omit<MessageOperations, keyof PluginOperations>;

/** What the messaging client offers only while the plug-ins for it are installed. */
export type OptionalOperations = PluginOperations & ExpectedOperations;

/** The messaging client's own code for an operation that it does not know. */
const INVALID_OPERATION = 2905;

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
  protected ask<Name extends keyof OptionalOperations>(
    name: Name,
    ...args: Parameters<OptionalOperations[Name]>
  ): ReturnType<OptionalOperations[Name]> {
    const { client } = this;
    const operation = (client as ChatInstance & Partial<OptionalOperations>)[name];
    if (operation) return Reflect.apply(operation, client, args) as never;

    const error = new Error(`${name} failed: the messaging client has no plug-in for it.`);
    throw Object.assign(error, { code: INVALID_OPERATION, errorCode: INVALID_OPERATION });
  }
}
