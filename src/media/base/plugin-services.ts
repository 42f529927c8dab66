import * as constants from "./constants.ts";
import * as enums from "./enums.ts";
import { INNER_EVENT, innerEmitter } from "./internal-events.ts";
import { getNetworkTimeOffset } from "./network-clock.ts";
import * as rtcDectection from "./platform/detection.ts";
import { environment } from "./platform/environment.ts";
import * as utils from "./plugin-utilities.ts";
import { kvStatManager } from "./reports/counters.ts";
import { eventLogger } from "./reports/event-log.ts";
import { loggerManager } from "./reports/logger.ts";
import { TaskTimer } from "./task-timer.ts";

/** What every plug-in gets of the page's common ground, whichever client it belongs to. */
export const pluginServices = {
  innerEmitter,
  INNER_EVENT,
  constants,
  enums,
  utils,
  environment,
  rtcDectection,
  eventLogger,
  kvStatManager,
  loggerManager,
  Timer: TaskTimer,
  getNetworkTimeOffset,
};
