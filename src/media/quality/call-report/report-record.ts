/**
 * What the report service learns at the end of a call, written as it travels. `uint64` times are
 * milliseconds since 1970, other times are milliseconds. A field without a value is left out.
 */
export interface KeyPointReport {
  uint32_sdk_app_id: number;
  msg_user_info: ReportUserInfo;
  msg_basic_info: BasicInfo;
  uint32_acc_ip: number;
  uint32_client_ip: number;
  uint32_acc_port: number;
  uint64_timestamp: number;
  /** Random. */
  uint32_seq: number;
  msg_path_enter_room: EnterPath;
  msg_path_exit_room: ExitPath;
  msg_path_recv_video: VideoPath[];
  msg_quality_statistics: StreamQuality[];
  str_room_name: string;
  msg_path_recv_audio: AudioPath[];
  uint32_info_client_ip: number;
  error_code: never[];
  msg_local_statistics: LocalStatistics;
  bytes_report_buf_from_0x1?: string;
  /** This and the token are the caller's proof, and in no log. */
  str_user_sig: string;
  bytes_report_token?: string;
}

export interface ReportUserInfo {
  str_identifier: string;
  str_tinyid: string;
  uint32_role: number;
}

export interface BasicInfo {
  string_sdk_version: string;
  uint32_os_type: number;
  string_device_name: string;
  string_http_user_agent: string;
  string_os_version: string;
  uint32_avg_rtt: number;
  /** In percent, like all losses. */
  uint32_avg_up_loss: number;
  /** 1 for "live"; the numbers of a join are others. */
  uint32_scene: number;
  uint32_joining_duration: number;
  uint32_networkType: number;
  uint32_framework: number;
  uint32_component: number;
  uint32_connection_type: number;
  uint32_caller_coding_language: number;
  string_domain: string;
  uint32_audio_capture_cost?: number;
}

/** The way into the room. What never happened is 0 or missing. */
export interface EnterPath {
  uint64_start_time: number;
  uint64_send_request_acc_ip_cmd_start_time: number;
  uint64_send_request_acc_ip_cmd_end_time: number;
  uint64_send_request_enter_room_cmd_start_time: number;
  uint64_send_request_enter_room_cmd_end_time: number;
  uint64_send_first_video_frame_time: number;
  uint64_recv_userlist_time: number;
  uint64_end_time: number;
  int32_send_request_acc_ip_cmd_ret: number;
  int32_send_request_enter_room_cmd_ret: number;
  int32_end_ret: number;

  int32_schedule_cost?: number;
  int32_schedule_local?: number;
  int32_schedule_dns?: number;
  int32_schedule_tcp?: number;
  int32_schedule_tls?: number;
  int32_schedule_request?: number;
  int32_schedule_response?: number;

  uint64_init_audio_start_time?: number;
  uint64_init_audio_end_time?: number;
  int32_init_audio_ret?: number;
  uint64_init_camera_start_time?: number;
  uint64_init_camera_end_time?: number;
  int32_init_camera_ret?: number;

  int32_ice_cost?: number;
  int32_dtls_cost?: number;
  int32_peer_connection_cost?: number;
}

export interface ExitPath {
  uint64_start_time: number;
  uint64_send_request_exit_room_cmd_start_time: number;
  uint64_send_request_exit_room_cmd_end_time: number;
  uint64_end_time: number;
  int32_send_request_exit_room_cmd_ret: number;
  int32_end_ret: number;
}

/** When the camera of somebody who was there already was seen for the first time. */
export interface VideoPath {
  msg_user_info: ReportUserInfo;
  uint64_start_enter_time: number;
  uint64_render_first_frame_time: number;
  uint64_combine_first_frame_time: number;
}

export interface AudioPath {
  msg_user_info: ReportUserInfo;
  uint64_start_enter_time: number;
  uint64_play_first_frame_time: number;
}

/** How one remote stream came: the camera and the microphone of a user (2), or the shared screen (7). */
export interface StreamQuality {
  msg_user_info: ReportUserInfo;
  uint32_video_avg_fps: number;
  uint32_video_width: number;
  uint32_video_height: number;
  uint32_video_avg_bitrate: number;
  uint32_video_block_time: number;
  uint32_video_play_time: number;
  uint32_audio_block_time: number;
  uint32_audio_play_time: number;
  /** The mean level from 0 to 100. */
  uint32_audio_play_db: number;
  uint32_avg_down_loss: number;
  uint32_stream_type: number;
  uint32_video_block_count: number;
  uint32_audio_block_count: number;
  uint32_audio_bitrate: number;
  uint32_video_black_screen_subjective: number;
  uint32_audio_recv_bitrate: number;
  uint32_video_external_block_time: number;
  /** Decoded pictures of a million received ones. */
  uint32_video_consume_render_rate: number;

  uint32_video_render_first?: number;
  uint32_audio_network_p2p_delay?: number;
  uint32_p2p_delay?: number;
  uint32_video_network_p2p_delay?: number;
}

export interface LocalStatistics {
  uint32_audio_capture_db: number;
  uint32_video_big_capture_fps: number;
  uint32_video_big_bitrate: number;
  /** The width in the upper half, the height in the lower. */
  uint32_video_big_resolution: number;
  uint32_audio_capture_thread_health_zero_cnt: number;
  uint32_after3a_silence_duration: number;
}
