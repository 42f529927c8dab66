import type { ChatInstance } from "#messaging";

import { BridgedChat } from "../call-core/chat-port.ts";
import { JSKov } from "../services/chat-bridge.ts";
import { type CallWorld, MemoryMedia } from "./call-world.ts";
import { Device } from "./device.ts";
import { startEngineModule } from "./engine-module.ts";

export { CallWorld } from "./call-world.ts";
export type { Device } from "./device.ts";

/** Calls over a real messaging client, which is logged in. Only the rooms are in memory. */
export function startDevice(kov: ChatInstance, world: CallWorld, userSig: string) {
  startEngineModule(kov);
  return logIn(kov.getLoginUser(), userSig, world);
}

/** The engine makes its messaging client and logs it in by itself. */
export function startDeviceAlone(
  create: () => ChatInstance | null,
  world: CallWorld,
  { userID, userSig }: Readonly<Record<string, string>>,
) {
  startEngineModule().module.KOV.create = create;
  return logIn(userID, userSig, world);
}

async function logIn(userID: string, userSig: string, world: CallWorld) {
  const device = new Device(userID, new BridgedChat(new JSKov()), new MemoryMedia(world));
  await device.logIn(userSig);
  return device;
}
