/*
 * Puts together the module that the engine runs on and hands it to `setEngineModule`. The log
 * consists of mocks, and both it and the media cloud are returned, so a test can look at what
 * reached them.
 */
import { vi } from "vitest";

import type { QVMRCloud } from "#media-cloud";
import { SilentCloud } from "#media-cloud/testing";
import { EVENT, QSignaling, TYPES, VERSION } from "#messaging";

import { FRAMEWORK } from "../call-core/values.ts";
import type { CallEngineModule } from "../module.ts";
import { setEngineModule } from "../services/engine-module.ts";

const SYSTEM = {
  UA: "Browser/1",
  OS: "Linux",
  browser: { name: "Browser", version: "1" },
  displayResolution: "1280 * 800",
};

/** A module whose log and media cloud only listen. */
export function startEngineModule(kov?: CallEngineModule["kov"]) {
  const logger = {
    debug: vi.fn(),
    info: vi.fn(),
    warn: vi.fn(),
    error: vi.fn(),
    updateEsConfig: vi.fn(),
    updateGetReportData: vi.fn(),
  };
  // `getQVMRShareInstance` gives out this one object at every call, and it is also the one
  // returned below.
  const cloud = new SilentCloud();
  // `create` gives null until a caller replaces it on the returned module, which is the same
  // object that is registered.
  const module: CallEngineModule = {
    KOV: { create: () => null, EVENT, TYPES, VERSION, QSignaling },
    KOVDefine: TYPES,
    QVMRCloud: { getQVMRShareInstance: () => cloud as unknown as QVMRCloud },
    QVMRDefine: {},
    FRAMEWORK,
    currentFrameWork: FRAMEWORK.WEB,
    loggerManager: logger,
    logger,
    rtcDetect: { getSystem: () => SYSTEM },
    kov,
  };
  setEngineModule(module);
  return { module, logger, cloud };
}
