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
  MEDIA_INITIALIZATION: 521707,
  JOIN: 521708,
  OFFER: 521712,
  ANSWER: 521713,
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
