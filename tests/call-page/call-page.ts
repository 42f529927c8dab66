/** A page that can only call. Browser tests drive it through the functions of `CallPage`. */
import type { Downlink } from "../../src/media/base/contracts.ts";
import { createRoom } from "../../src/media/room/create-room.ts";
import { LocalVideoTrack } from "../../src/media/track/camera-track.ts";
import { LocalAudioTrack } from "../../src/media/track/microphone-track.ts";

export interface CallPage {
  enter(roomId: string): Promise<void>;
  leave(): Promise<void>;
  /** Begins to speak and to show oneself. */
  publish(): Promise<void>;
  /** By user ID: how much has been heard and seen so far. */
  getReceived(): Promise<Record<string, Received>>;
}

export interface Received {
  soundEnergy: number;
  pictures: number;
  width: number;
}

interface Session {
  userID: string;
  userSig: string;
}

const APP_ID = 1_600_000_001;
const SPEAKER = 20;
const FRAMEWORK = 30;

const { userID: userId, userSig } = JSON.parse(
  localStorage.getItem("zorvik_session") ?? "{}",
) as Session;
const room = createRoom({ useStringRoomId: true });

const callPage: CallPage = {
  enter: (strRoomId) =>
    room.join(
      { sdkAppId: APP_ID, userId, userSig, role: SPEAKER, roomId: 0, strRoomId },
      "rtc",
      FRAMEWORK,
    ),
  leave: () => room.leave(),
  async publish() {
    const microphone = new LocalAudioTrack(room.audioManager);
    const camera = new LocalVideoTrack(room.videoManager);
    await Promise.all([microphone.capture(), camera.capture()]);
    await Promise.all([room.publish(microphone), room.publish(camera)]);
  },
  async getReceived() {
    const entries = [...room.remotePublishedUserMap].map(
      async ([id, downlink]) => [id, await measure(downlink)] as const,
    );
    return Object.fromEntries(await Promise.all(entries));
  },
};
Object.assign(window, { callPage });

room.on("remote-published", (downlink) => {
  const view = document.body.appendChild(document.createElement("div"));
  void downlink.remoteAudioTrack.play();
  void downlink.remoteVideoTrack.play(view);
  void subscribe(downlink);
});
room.on("remote-unpublished", ({ remoteVideoTrack }) => remoteVideoTrack.stop());
room.on("remote-publish-state-changed", ({ muteState }) => {
  const downlink = room.remotePublishedUserMap.get(muteState.userId);
  if (downlink) void subscribe(downlink);
});

async function subscribe(downlink: Downlink): Promise<void> {
  const { muteState, remoteAudioTrack, remoteVideoTrack } = downlink;
  if (muteState.hasAudio) await room.subscribe(remoteAudioTrack);
  if (muteState.hasVideo) await room.subscribe(remoteVideoTrack);
}

async function measure(downlink: Downlink): Promise<Received> {
  let soundEnergy = 0;
  const statistics = await downlink.getPeerConnection()?.getStats();
  statistics?.forEach((entry: { ssrc?: number; totalAudioEnergy?: number }) => {
    if (entry.ssrc === downlink.ssrc.audio) soundEnergy += entry.totalAudioEnergy ?? 0;
  });
  const video = downlink.remoteVideoTrack.player.element as HTMLVideoElement | undefined;
  const pictures = video?.getVideoPlaybackQuality().totalVideoFrames ?? 0;
  return { soundEnergy, pictures, width: video?.videoWidth ?? 0 };
}
