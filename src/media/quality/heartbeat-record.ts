import type { VideoCodec } from "../base/enums.ts";

/**
 * The quality record that the room makes every 2 s, written as it travels. `uint` fields hold plain
 * numbers, and a field without a value is left out.
 */
export interface HeartbeatReport extends HeartbeatStatistics {
  str_sdk_version: string;
  uint64_datetime: number;
  msg_user_info: HeartbeatUser;
  msg_event_msg: HeartbeatEvent[];
  str_acc_ip: string;
  str_client_ip: string;
}

/** What the statistics collector brings to the record. */
export interface HeartbeatStatistics {
  msg_device_info: HeartbeatDevice;
  msg_up_stream_info: UpStreamRecord;
  msg_down_stream_info: DownStreamRecord[];
}

/** The room event "heartbeat-report" adds what went over all connections. */
export interface HeartbeatReportWithTraffic extends HeartbeatReport {
  bytes_sent: number;
  bytes_received: number;
  media_bytes_received: number;
}

export interface HeartbeatUser {
  str_identifier: string;
  uint64_tinyid: string | number;
}

/** A key moment of the call since the last record. */
export interface HeartbeatEvent {
  uint32_event_id: number;
  uint64_date: number;
  str_userid?: string;
  uint32_param1?: number;
  uint32_param2?: number;
  uint32_video_stream_type?: number;
}

export interface HeartbeatDevice {
  uint32_terminal_type?: number;
  str_device_name?: string;
  str_os_version?: string;
  uint32_net_type?: number;
  uint32_audio_capture_cost?: number;
  uint32_audio_play_cost?: number;
}

export interface UpStreamRecord {
  msg_audio_status: UpStreamAudio;
  /** Main, small and auxiliary stream, as far as they have sent anything. */
  msg_video_status: UpStreamVideo[];
  msg_network_status: NetworkStatus;
}

export interface NetworkStatus {
  uint32_bitrate: number;
  uint32_rtt: number;
  uint32_lost: number;
}

/** Levels are scaled by `AUDIO_LEVEL_SCALE`, rates are bit/s. */
export interface UpStreamAudio {
  uint32_audio_level: number;
  uint32_audio_energy: number;
  uint32_audio_codec_bitrate: number;
  uint32_mic_audio_level?: number;
  uint32_audio_capture_energy_after3a?: number;
  uint32_audio_format?: number;
  uint32_audio_sample_rate?: number;
  uint32_audio_receive?: number;
  uint32_audio_origin_lost?: number;
}

export interface UpStreamVideo {
  uint32_video_stream_type: number;
  uint32_video_codec_fps: number;
  uint32_video_capture_fps: number;
  uint32_video_width: number;
  uint32_video_height: number;
  uint32_video_codec_bitrate: number;
  uint32_video_enc_fps: number;
  uint32_key_frame_count: number;
  uint32_nack_count: number;
  uint32_pli_count: number;
  uint32_encode_cost: number;
  uint32_send_packet_cost: number;
  uint32_video_arq_packets: number;
}

export interface DownStreamRecord {
  msg_user_info: HeartbeatUser;
  msg_network_status: NetworkStatus;
  /** Empty until the user's sound came in two records running. */
  msg_audio_status: Partial<DownStreamAudio>;
  msg_video_status: DownStreamVideo[];
}

export interface DownStreamAudio {
  uint32_audio_p2p_delay: number;
  uint32_audio_cache_ms: number;
  uint32_audio_codec_bitrate: number;
  uint32_audio_total_bitrate: number;
  uint32_audio_level: number;
  uint32_audio_energy: number;
  uint32_audio_receive: number;
  uint32_audio_origin_lost: number;
  uint32_audio_block_time?: number;
}

export interface DownStreamVideo {
  uint32_video_stream_type: number;
  uint32_video_receive_fps: number;
  uint32_video_width: number;
  uint32_video_height: number;
  uint32_video_codec_bitrate: number;
  uint32_video_receive: number;
  uint32_video_origin_lost: number;
  uint32_video_block_time: number;
  uint32_video_dec_fps: number;
  uint32_video_codec_fps: number;
  uint32_video_cache_ms: number;
  uint32_video_p2p_delay: number;
  uint32_video_codec: VideoCodec;
}
