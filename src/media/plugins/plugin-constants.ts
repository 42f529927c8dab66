/*
 * Gathers constants, and a few functions such as `setRetryCount`, from the modules that own them
 * into one namespace. Names passed on with `export` stay live bindings, so plug-ins see the
 * owner's present value. A name that two of the `export *` modules shared would be ambiguous and
 * missing from the namespace.
 */
import { longestWaits } from "../room/connection-rules.ts";

/** The constants that plug-ins are given: their `core.constants` is all that stands here. */
export * from "./constants-for-others.ts";
export { QVMR_ERROR_ASSISTANCE } from "../base/errors/error-assistance.ts";
export { STORAGE_EXPIRES_TIME } from "../base/expiring-storage.ts";
export { NETWORK_TYPE } from "../base/platform/network-type.ts";
export * from "../base/profiles.ts";
export { ENV_NAME, KIBANA_EVENT } from "../base/reports/event-log.ts";
export { LOG_LEVEL } from "../base/reports/log-levels.ts";
export { LOGGER_CMD_TYPE } from "../base/reports/report-address.ts";
export { Scene } from "../base/scene.ts";
export * from "../base/settings.ts";
export { innerVersion, setVersion, version } from "../base/version.ts";
export { AUX_STREAM_MSID, CROSS_ROOM_BIT, MAIN_STREAM_MSID } from "../protocol/index.ts";
export { setRetryCount, SUBSCRIBE_SMALL_RETRY_COUNT } from "../room/connection-rules.ts";
export { BACKEND_ENV } from "../room/joining.ts";
export { SYNC_USER_LIST_INTERVAL } from "../room/people.ts";
export { SDP_SEMANTICS_UNIFIED_PLAN } from "../room/room-base.ts";
export { RECOVER_CAPTURE_INTERVAL } from "../track/capture-recovery.ts";
export { CAPABILITIES_KEYS } from "../track/capture.ts";
export { MICROPHONE_DEFAULT } from "../track/devices.ts";
export { PAUSED_RETRY_COUNT } from "../track/players/video-player.ts";
export { PEER_LEAVE_REASON } from "../track/user-manager.ts";

/**
 * Both waits are read once, when this module is loaded; a later change of `longestWaits` would not
 * show here.
 */
export const EXCHANGE_SDP_TIMEOUT = longestWaits.description;
export const PEERCONNECTION_CONNECTING_TIMEOUT = longestWaits.mediaConnection;
