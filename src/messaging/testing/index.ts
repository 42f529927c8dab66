/** A scripted messaging service, so that tests can show how the client behaves when the network does not. */
export { ScriptedServer, type Answer, type ReceivedRequest } from "./scripted-server.ts";
