export interface ConfigurationRequest {
  uint32_sdkappid: number;
  uint64_version: number;
}

/** Also the body of the push that tells of a new configuration. */
export interface ConfigurationAnswer {
  int32_error_code: number;
  str_error_message: string;
  /** JSON text of an object with text values. */
  str_json_config: string;
  /** Seconds; 0 is asked again every second. */
  uint32_expired_time: number;
  uint32_sdkappid: number;
  /** Above 0, and another one whenever the settings changed. */
  uint64_version: number;
}

export interface ReportRequest {
  Header?: unknown;
  Event?: unknown[];
}

/** Command families whose bodies the application defines itself. */
export const BUSINESS_SERVICES = [
  "qep_room_svr",
  "callkit_records_svr",
  "room_engine_srv",
  "room_engine_http_srv",
  "room_engine_mic",
  "live_engine_srv",
  "live_engine_http_srv",
  "live_engine_pk",
  "qvmr_ai_service",
  "call_engine_srv",
] as const;
