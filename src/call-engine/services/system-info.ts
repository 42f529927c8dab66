import { getEngineModule } from "./engine-module.ts";

interface DeviceInfo {
  readonly osName: string;
  readonly osVersion: string;
  readonly deviceName: string;
  readonly framework: "web";
}

/** Tells the call core what it runs on. */
export const JSSystemInfo = {
  /** To the core the browser is the operating system. */
  getDeviceInfo(): DeviceInfo {
    const { browser, OS } = getEngineModule().rtcDetect.getSystem();
    return {
      osName: browser.name,
      osVersion: browser.version,
      deviceName: OS,
      framework: "web",
    };
  },
};
