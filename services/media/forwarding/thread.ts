/** Runs in a thread of its own, so that chats stay quick while a full room is forwarded. */
import { parentPort, workerData } from "node:worker_threads";
import { Forwarder, type ForwarderSettings } from "./forwarder.ts";
import type { ForwardingCommand } from "./messages.ts";
import { SecureTransport } from "./secure-transport.ts";
import { unattended } from "../../unattended.ts";

// The first connection needs it at once. Commands that come meanwhile wait.
await SecureTransport.fingerprint();

const forwarder = new Forwarder(workerData as ForwarderSettings, (news) =>
  parentPort!.postMessage(news),
);
parentPort!.on(
  "message",
  unattended((command: ForwardingCommand) => forwarder.handleCommand(command)),
);
