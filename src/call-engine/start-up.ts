/*
 * Builds the one module of services that the engine works with, and starts the call core as soon
 * as this code is imported. The module reaches the engine class only after the core has started,
 * and creating an instance waits for that.
 */
import * as mediaCloud from "#media-cloud";
import { create, EVENT, QSignaling, TYPES, VERSION } from "#messaging";

import { RtcDetect } from "./browser-support/rtc-detect.ts";
import { startCallCore } from "./call-core/index.ts";
import { FRAMEWORK } from "./call-core/values.ts";
import { callEngineLogger } from "./console-logger.ts";
import { ENGINE_VERSION, type EngineOptions, QEPCallEngine } from "./engine.ts";
import type { CallEngineModule } from "./module.ts";
import { ReportLogger } from "./usage-reports/report-logger.ts";

const logger = new ReportLogger();
const module: CallEngineModule = {
  KOV: { create, EVENT, TYPES, VERSION, QSignaling },
  KOVDefine: TYPES,
  QVMRCloud: mediaCloud.QVMRCloud,
  QVMRDefine: mediaCloud,
  FRAMEWORK,
  currentFrameWork: FRAMEWORK.WEB,
  loggerManager: logger,
  logger,
  rtcDetect: new RtcDetect(),
};

callEngineLogger.log(`SDK Version: ${ENGINE_VERSION}.`);
// A core that fails to start rejects this promise, so createInstance rejects too and no engine is
// made.
module.ready = startCallCore(module).then(() => QEPCallEngine.setModule(module));

/** Ends when calls can be placed. */
export async function createInstance(options: EngineOptions): Promise<QEPCallEngine> {
  await module.ready;
  return QEPCallEngine.createInstance(options);
}
