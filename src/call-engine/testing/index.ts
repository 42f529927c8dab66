import type { ChatInstance } from "#messaging";

import { BridgedChat } from "../call-core/chat-port.ts";
import { JSKov } from "../services/chat-bridge.ts";
import { type CallWorld, MemoryMedia } from "./call-world.ts";
import { Device } from "./device.ts";
import { startEngineModule } from "./engine-module.ts";

export { CallWorld } from "./call-world.ts";
export type { Device } from "./device.ts";

/** Calls over a real messaging client, which is logged in. Only the rooms are in memory. */
export async function startDevice(kov: ChatInstance, world: CallWorld, userSig: string) {
  startEngineModule(kov);
  const chat = new BridgedChat(new JSKov());
  const device = new Device(kov.getLoginUser(), chat, new MemoryMedia(world));
  await device.logIn(userSig);
  return device;
}
