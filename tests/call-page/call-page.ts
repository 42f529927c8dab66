/** A page that can only call. Browser tests drive its media client through `callPage.client`. */
import { VideoCodecPipelineType } from "../../src/media/base/enums.ts";
import type { EnterRoomOptions } from "../../src/media/client/call-options.ts";
import { QVMR } from "../../src/media/index.ts";
import { createPluginCore } from "../../src/media/plugins/plugin-core.ts";
import { decodeSEIFrame, encodeSEIFrame } from "../../src/media/plugins/sei/frame-messages.ts";
import type { Downlink } from "../../src/media/room/transport/downlink.ts";
import { LocalVideoTrack } from "../../src/media/track/camera-track.ts";
import type { FrameProcessor } from "../../src/media/track/frame-pipelines.ts";
import type { LocalMixVideoTrack } from "../../src/media/track/mix-track.ts";
import type { VideoPlayer } from "../../src/media/track/players/video-player.ts";
import type { RemoteVideoTrack } from "../../src/media/track/remote-video-track.ts";
import type { DecodeDowngrade } from "../../src/media/track/track-events.ts";
import type { VideoManager } from "../../src/media/track/video-manager.ts";
import { measureTones, type Place, readColors } from "../senses.ts";
import { StandInDecoder } from "./stand-in-decoder.ts";

/**
 * The contract between this page and the tests, which declare a global callPage of this type and
 * use it inside evaluate. Arguments and answers that cross over that way have to be serializable,
 * so members returning tracks or cameras are for use within the page.
 */
export interface CallPage {
  readonly QVMR: typeof QVMR;
  readonly client: QVMR;
  enter(roomId: string, options?: Partial<EnterRoomOptions>): Promise<void>;
  /** Begins to speak and to show oneself. */
  publish(): Promise<void>;
  /** Films coloured fields, told as rows of names, in place of a room. */
  paint(rows: readonly string[], width?: number, height?: number): MediaStreamTrack;
  /** The colours in the picture of somebody's camera or screen. */
  see(userId: string, places: readonly Place[], stream?: "camera" | "screen"): string[] | undefined;
  /** How loud each tone is in what comes from somebody, in decibels. Nothing from whoever is said to be muted. */
  hear(userId: string, tones: readonly number[]): Promise<number[] | undefined>;
  /** Lets messages travel inside pictures. To be called before the room is entered. */
  carryMessages(): void;
  /** A picture composed of others, as plug-ins make it, and a camera for it. */
  createMix(): { mixTrack: LocalMixVideoTrack; camera: LocalVideoTrack };
  /** Has somebody's picture decoded as a plug-in does it. Answers once there is something to see. */
  decode(userId: string, fallback: string): Promise<DecodeDowngrade>;
  /** By user ID: how much has been heard and seen so far. */
  getReceived(): Promise<Record<string, Received>>;
}

/**
 * Sound energy and pictures are running totals, so a single reading says little: take two and
 * compare them to see whether something still arrives.
 */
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

/**
 * Read once while the page loads, so the session has to be stored before that. Without one both
 * values are undefined, and entering needs them in its options.
 */
const { userID: userId, userSig } = JSON.parse(
  localStorage.getItem("zorvik_session") ?? "{}",
) as Session;
/**
 * The hash counts only at load; changing it later doesn't alter this client.
 */
const client = QVMR.create({ enableSEI: location.hash === "#messages" });

const callPage: CallPage = {
  QVMR,
  client,
  // The options come last, so a test can replace any of the values before them, even the user.
  enter: (strRoomId, options) =>
    client.enterRoom({ sdkAppId: APP_ID, userId, userSig, strRoomId, ...options }),
  async publish() {
    await Promise.all([client.startLocalAudio(), client.startLocalVideo()]);
  },
  // Rows may differ in their number of fields, since the width is worked out for each row. With
  // "red green" and "blue white" at 640 by 480, each field is 320 by 240 and blue begins at 0,
  // 240.
  paint(rows, width = 640, height = 480) {
    const canvas = Object.assign(document.createElement("canvas"), { width, height });
    const surface = canvas.getContext("2d")!;
    const fields = rows.map((row) => row.split(" "));
    const paintFields = () => {
      for (const [row, colors] of fields.entries()) {
        const [fieldWidth, fieldHeight] = [width / colors.length, height / fields.length];
        for (const [column, color] of colors.entries()) {
          surface.fillStyle = color;
          surface.fillRect(column * fieldWidth, row * fieldHeight, fieldWidth, fieldHeight);
        }
      }
    };
    // A captured canvas gives new frames only when something is drawn, so the same fields are
    // painted again 20 times a second to keep the track alive with pictures.
    setInterval(paintFields, 50);
    return canvas.captureStream().getVideoTracks()[0];
  },
  see(id, places, stream = "camera") {
    // Looked up anew on each call, because people and their tracks come and go. Somebody unknown
    // gives undefined, as does a track that isn't available or has no element yet.
    const user = client.room.remotePublishedUserMap.get(id);
    const track = stream === "camera" ? user?.remoteVideoTrack : user?.remoteAuxiliaryTrack;
    const picture = (track?.player as VideoPlayer | undefined)?.elementToRender;
    const isSeen = track?.isAvailable && picture;
    return isSeen ? readColors([picture as HTMLVideoElement], places) : undefined;
  },
  async hear(id, tones) {
    const track = client.room.remotePublishedUserMap.get(id)?.remoteAudioTrack;
    // Availability is asked as well as the track, since a media track may still exist while its
    // owner is said to be muted.
    const isHeard = track?.isAvailable && track.mediaTrack;
    return isHeard ? measureTones([new MediaStream([track.mediaTrack!])], tones) : undefined;
  },
  carryMessages() {
    const { videoManager } = client.room;
    // Both directions are registered under the same type, one writing messages into frames and the
    // other reading them out.
    const type = VideoCodecPipelineType.SEI;
    videoManager.addEncodeProcessor({ processor: encodeSEIFrame as FrameProcessor, type });
    videoManager.addDecodeProcessor({ processor: decodeSEIFrame as FrameProcessor, type });
  },
  createMix() {
    const core = createPluginCore(client, undefined, () => {});
    const MixTrack = core.LocalMixVideoTrack as typeof LocalMixVideoTrack;
    const { videoManager } = client.room;
    // Both tracks get the video manager of this client's room, so they work in the same room as
    // the client.
    return { mixTrack: new MixTrack(videoManager), camera: new LocalVideoTrack(videoManager) };
  },
  decode(id, fallback) {
    const videoManager = client.room.videoManager as VideoManager;
    // Fetched once, so the person's camera must already be known to the room when this is called.
    const track = client.room.remotePublishedUserMap.get(id)?.remoteVideoTrack as RemoteVideoTrack;
    // Listens before the decoder is created and fed, so that an early start isn't missed. Other
    // states are passed over, and without a start the promise stays pending.
    const start = new Promise<DecodeDowngrade>((resolve) => {
      track.on("decode-downgrade-state-changed", (downgrade) => {
        if (downgrade.state === "STARTED") resolve(downgrade);
      });
    });
    const context = videoManager.createDecodeContext({
      track,
      type: "auto",
      fallback,
      config: { codec: "avc1.420028" },
      createDecoder: (_type, option) => new StandInDecoder(option),
    });
    videoManager.addDecodeProcessor({
      processor: ({ frame }) => context.decode(frame),
      type: VideoCodecPipelineType.ENCODE_AND_DECODE,
    });
    return start;
  },
  async getReceived() {
    const entries = [...client.room.remotePublishedUserMap].map(
      async ([id, downlink]) => [id, await measure(downlink)] as const,
    );
    // The connections are asked at the same time, and one failing makes the whole answer fail.
    return Object.fromEntries(await Promise.all(entries));
  },
};
// Constants of a module aren't global, so without this the tests couldn't reach callPage.
Object.assign(window, { callPage });

// Shows each picture as soon as it is announced, in an element of its own, so tests needn't
// subscribe before they call see or getReceived.
client.on("remote-video-available", ({ userId: id, streamType }) => {
  const view = document.body.appendChild(document.createElement("div"));
  void client.startRemoteVideo({ userId: id, streamType, view });
});

async function measure(downlink: Downlink): Promise<Received> {
  let soundEnergy = 0;
  const statistics = await downlink.getPeerConnection()?.getStats();
  statistics?.forEach((entry: { ssrc?: number; totalAudioEnergy?: number }) => {
    // The report mixes entries of many kinds. Only those with the person's audio source count, and
    // entries without an energy add 0.
    if (entry.ssrc === downlink.ssrc.audio) soundEnergy += entry.totalAudioEnergy ?? 0;
  });
  const video = downlink.remoteVideoTrack.player.element as HTMLVideoElement | undefined;
  // Without a connection or a video element the values stay 0, so somebody not yet heard or seen
  // can be measured too.
  const pictures = video?.getVideoPlaybackQuality().totalVideoFrames ?? 0;
  return { soundEnergy, pictures, width: video?.videoWidth ?? 0 };
}
