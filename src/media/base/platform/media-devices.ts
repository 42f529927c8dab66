import { CoreRtcError } from "../errors/core-rtc-error.ts";
import { CoreErrorCode } from "../errors/error-codes.ts";
import { composeErrorMessage } from "../errors/error-message.ts";
import { ErrorMessageDictionary } from "../errors/error-texts.ts";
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
  if (!devices && !isUsedInHttpProtocol()) {
    loggerManager.error(composeErrorMessage({ key: "NOT_SUPPORTED_MEDIA" }));
  }
  return Boolean(devices?.getUserMedia && devices.enumerateDevices);
}

/** On pages that came over a network in the clear the operation then says why it fails. */
export function HTTPS_API(target: object, operation: string): void {
  if (!isUsedInHttpProtocol()) return;

  Reflect.set(target, operation, () => {
    throw new CoreRtcError({
      code: CoreErrorCode.INVALID_OPERATION,
      message: ErrorMessageDictionary.NOT_SUPPORTED_HTTP,
    });
  });
}
