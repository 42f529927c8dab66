/** The real-time media client. */
export type * from "./client/call-options.ts";
export { QVMR } from "./client/media-client.ts";
export type { ClientEvents, DeviceChange } from "./client/public-events.ts";
export type { StatisticsReport } from "./client/statistics-report.ts";
export { MAX_ROOM_ID_LENGTH, MAX_ROOM_MEMBERS } from "./protocol/index.ts";
export { ErrorCode, ErrorCodeDictionary } from "./base/errors/error-codes.ts";
export { RtcError } from "./base/errors/public-error.ts";
export { deepClone } from "./base/object-copies.ts";
export * as browserSupport from "./base/platform/detection.ts";
export { OWN_PLUGINS } from "./plugins/own-plugins.ts";
export type { MixerOptions, MixItems } from "./plugins/video-mixer/mixer-options.ts";
export type { MixerResult } from "./plugins/video-mixer/mixer-plugin.ts";
