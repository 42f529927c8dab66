/** Rooms, devices and remote views for calls, as one object with callbacks. */
export {
  browserSupport,
  /** What has no `QVMRCloudErrorCode` is told with these. */
  ErrorCode as MediaErrorCode,
  MAX_ROOM_ID_LENGTH,
  MAX_ROOM_MEMBERS,
} from "#media";

export { QVMRCloud } from "./cloud/qvmr-cloud.ts";
export { ExitRoomReason, QVMRCloudErrorCode } from "./types/codes.ts";
export * from "./types/enumerations.ts";
export type { QVMRCloudEvents } from "./types/events.ts";
export * from "./types/mixing.ts";
export * from "./types/records.ts";
export { QVMRVideoResolution } from "./types/video-resolution.ts";
