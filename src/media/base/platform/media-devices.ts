import { composeErrorMessage } from "../errors/error-message.ts";
import { loggerManager } from "../reports/logger.ts";
import { isLocalPage } from "./system.ts";

let isHttpLogged = false;

/** Whether the page came over a network in the clear: browsers keep devices from such pages. */
export function isUsedInHttpProtocol(): boolean {
  if (globalThis.location?.protocol !== "http:" || isLocalPage()) return false;

  if (!isHttpLogged) loggerManager.error(composeErrorMessage({ key: "NOT_SUPPORTED_HTTP" }));
  isHttpLogged = true;
  return true;
}

/** Whether the page can list devices and capture from them. */
export function isMediaDevicesSupported(): boolean {
  const devices = globalThis.navigator?.mediaDevices as Partial<MediaDevices> | undefined;
  return Boolean(devices?.getUserMedia && devices.enumerateDevices);
}
