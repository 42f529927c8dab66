import * as constants from "./plugin-constants.ts";
import * as enums from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { getNetworkTimeOffset } from "../base/network-clock.ts";
import * as rtcDectection from "../base/platform/detection.ts";
import { environment } from "../base/platform/environment.ts";
import * as utils from "./plugin-utilities.ts";
import { kvStatManager } from "../base/reports/counters.ts";
import { eventLogger } from "../base/reports/event-log.ts";
import { loggerManager } from "../base/reports/logger.ts";
import { TaskTimer } from "../base/task-timer.ts";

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
