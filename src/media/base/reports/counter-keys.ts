/** Where the outcomes of the public methods are counted. */
export const ApiKVKey = {
  enterRoom: 500700,
  exitRoom: 500701,
  switchRole: 500702,
  destroy: 500703,
  startLocalAudio: 500704,
  updateLocalAudio: 500705,
  stopLocalAudio: 500706,
  startLocalVideo: 500707,
  updateLocalVideo: 500708,
  stopLocalVideo: 500709,
  startScreenShare: 500710,
  updateScreenShare: 500711,
  stopScreenShare: 500712,
  startRemoteVideo: 500713,
  updateRemoteVideo: 500714,
  stopRemoteVideo: 500715,
  muteRemoteAudio: 500716,
  setRemoteAudioVolume: 500717,
  use: 500718,
  switchRoom: 500719,
  sendSEIMessage: 500000,
  sendCustomMessage: 500001,
} as const;

/** The steps into a room and back into it, counted with the time that they take. */
export const ConnectionKVKey = {
  SCHEDULE: 521700,
  SIGNAL_SETUP: 521701,
  SIGNAL_RECONNECTION: 521702,
  MEDIA_CONNECTION: 521703,
  MEDIA_RECONNECTION: 521704,
  OWN_CONNECTION: 521705,
  OWN_RECONNECTION: 521706,
  MEDIA_INITIALIZATION: 521707,
  JOIN: 521708,
  SWITCH_TO_RELAY: 521709,
  SWITCH_TO_DIRECT: 521710,
  ICE: 521711,
  OFFER: 521712,
  ANSWER: 521713,
  PING: 521718,
  SIGNAL_FIRST_CONNECTION: 521720,
} as const;

/** What is sent and received over the connections. */
export const MediaKVKey = {
  PUBLISH: 521714,
  UNPUBLISH: 521715,
  SUBSCRIBE: 521716,
  UNSUBSCRIBE: 521717,
  PUBLISH_LOST: 521000,
  PUBLISH_LOST_KIND: 521719,
  SMALL_VIDEO_FROM_CANVAS: 524700,
  SMALL_VIDEO_FROM_SENDER: 524701,
  SMALL_VIDEO_RECEIVED: 524702,
} as const;

/** The way of sound from the microphone and to the ears. */
export const AudioKVKey = {
  CHANNEL_COUNT: 501701,
  SAMPLE_RATE: 501702,
  CHAIN_USE: 502700,
  SLOT_FILLED: 502701,
  SLOT_EMPTIED: 502702,
  ENCODE_RESULT: 503700,
  ENCODE_FAILED_OS: 503701,
  DECODE_RESULT: 504700,
  DECODE_FAILED_OS: 504701,
  OWN_DECODER_CLOSED: 504702,
  WEB_CODECS_DECODER: 504703,
  WASM_DECODER: 504704,
  PLAYER_REBUILT: 506700,
  CONTEXT_SUSPENDED_TIME: 507800,
} as const;

export const VideoKVKey = {
  ENCODER_TYPE: 513700,
  ENCODER_HW_SW: 513701,
  ENCODE_RESULT: 513702,
  ENCODE_FAILED_OS: 513703,
  ENCODE_H264_RESULT: 513704,
  ENCODE_H265_RESULT: 513705,
  ENCODE_VP8_RESULT: 513706,
  PLAYER_REBUILT: 516700,
  FIRST_PICTURE_TIME: 516820,
} as const;

/** The contexts that pictures are drawn in. */
export const GraphKVKey = {
  WEBGL_CONTEXT_CREATED: 512700,
  CANVAS_CONTEXT_CREATED: 512701,
  WEBGL_CONTEXT_DESTROYED: 512702,
  CANVAS_CONTEXT_DESTROYED: 512703,
} as const;

/** How often each option of music is used. */
export const MusicKVKey = {
  loop: 502001,
  volume: 502002,
  playbackRate: 502003,
  operation: 502004,
  seekFrom: 502005,
  onDurationChange: 502006,
  onTimeUpdate: 502007,
  onEnded: 502008,
  track: 502009,
} as const;

/** What plug-ins load while the page runs. */
export const DownloadKVKey = {
  FILE: 522700,
  MODULE: 522701,
  SCRIPT: 522702,
  DEBUG_DIALOG: 592705,
} as const;

/** The outcomes of plug-in calls, by the plug-ins' names. Those that aren't named are not counted. */
export const PluginStartKVKey: Readonly<Partial<Record<string, number>>> = {
  AudioMixer: 550700,
  AIDenoiser: 551700,
  VirtualBackground: 570700,
  Beauty: 571700,
  Watermark: 572700,
  BasicBeauty: 574700,
  CDNStreaming: 590700,
  DeviceDetector: 591700,
  Debug: 592700,
  SmallStreamAutoSwitcher: 593700,
  VideoMixer: 594700,
  AudioProcessor: 595700,
};
export const PluginUpdateKVKey = moveKeys(PluginStartKVKey, 1);
export const PluginStopKVKey = moveKeys(PluginStartKVKey, 2);

export const DecoderKVKey = {
  DECODER_TYPE: 514700,
  DECODER_HW_SW: 514701,
  DECODE_RESULT: 514702,
  DECODE_FAILED_OS: 514703,
  DOWNGRADE_RESULT: 514704,
  DOWNGRADE_WEBCODECS_VIDEO: 514705,
  DOWNGRADE_WEBCODECS_2D: 514706,
  DOWNGRADE_WASM_WEGBL: 514707,
  DOWNGRADE_WASM_VIDEO: 514708,
  DOWNGRADE_WASM_2D: 514709,
  DECODE_H264_RESULT: 514710,
  DECODE_H265_RESULT: 514711,
  DECODE_VP8_RESULT: 514712,
  DECODE_CAPABILITIES: 514713,
  H264_PROFILE_LEVEL_ID_HIGH: 514714,
  H264_PROFILE_LEVEL_ID_MAIN: 514715,
  RENDER_FREEZE_RATE: 514850,
  DATA_FREEZE_RATE: 514851,
  VIDEO_CONSUME_RENDER_RATE: 514852,
} as const;

function moveKeys(keys: typeof PluginStartKVKey, distance: number): typeof PluginStartKVKey {
  return Object.fromEntries(
    Object.entries(keys).map(([name, key]) => [name, (key ?? 0) + distance]),
  );
}
