/*
 * Narrows the call engine to the members that the call service uses, and derives the types of
 * their arguments and events from the engine's own. A change there thus shows at compile time.
 * These are types alone and leave nothing at run time.
 */
import type { EngineEvents, QEPCallEngine } from "#call-engine";
import type { QEPLogin } from "#chat-engine";

/** The logged-in messaging client. */
export type ChatInstance = NonNullable<ReturnType<QEPLogin["getContext"]>["chat"]>;

/** What the call service asks of the call engine. */
export type CallEngine = Pick<
  QEPCallEngine,
  | "on"
  | "off"
  | "login"
  | "destroyInstance"
  | "calls"
  | "accept"
  | "reject"
  | "hangup"
  | "join"
  | "inviteUser"
  | "switchCallMediaType"
  | "openCamera"
  | "closeCamera"
  | "switchCamera"
  | "openMicrophone"
  | "closeMicrophone"
  | "startRemoteView"
  | "setVideoQuality"
  | "setBlurBackground"
  | "getDeviceList"
  | "switchDevice"
  | "getDevicePermission"
  | "getQVMRCloudInstance"
  | "getKov"
  | "setSelfInfo"
  | "setLogLevel"
>;

export type CallsParams = Parameters<CallEngine["calls"]>[0];
export type InviteParams = Parameters<CallEngine["inviteUser"]>[0];

export type EngineEventName = keyof EngineEvents;
/**
 * Ties the contents to the event's name. The result is `unknown`, so a handler may be async.
 */
export type EngineEventHandlerOf<Name extends EngineEventName> = (
  contents: EngineEvents[Name],
) => unknown;
