import type { CallEngineModule } from "../module.ts";
import { JSKov } from "../services/chat-bridge.ts";
import { setEngineModule } from "../services/engine-module.ts";
import { JSQVMR } from "../services/media-bridge.ts";
import { JSSystemInfo } from "../services/system-info.ts";
import { JSTimer } from "../services/timers.ts";
import { QEPCallEngineWASM } from "./call-core.ts";

/** Puts the core's class and its services on the module. Ends when the core can run. */
export async function startCallCore(module: CallEngineModule): Promise<CallEngineModule> {
  setEngineModule(module);
  return Object.assign(module, { JSTimer, JSSystemInfo, JSKov, JSQVMR, QEPCallEngineWASM });
}
