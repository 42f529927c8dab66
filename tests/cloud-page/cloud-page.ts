/** A page that calls as the call engine does. Browser tests drive its media cloud through `cloudPage`. */
import {
  QVMRAppScene,
  QVMRCloud,
  type QVMRCloudEvents,
  QVMRParams,
  QVMRVideoStreamType,
} from "../../src/media-cloud/index.ts";

export interface CloudPage {
  readonly cloud: QVMRCloud;
  /** What it has told, as names with their arguments. */
  readonly told: unknown[][];
  /** Enters a room, and shows the other once there is something to see. */
  enter(room: string): Promise<void>;
  /** The same, and begins to speak and to show oneself. */
  call(room: string): Promise<void>;
  /** Whether any camera or microphone is still on. */
  isCapturing(): boolean;
}

interface Session {
  userID: string;
  userSig: string;
}

const APP_ID = 1_600_000_001;
const CAMERA = QVMRVideoStreamType.QVMRVideoStreamTypeBig;
const FREQUENT: ReadonlySet<keyof QVMRCloudEvents> = new Set(["onNetworkQuality", "onStatistics"]);

const session = JSON.parse(localStorage.getItem("zorvik_session") ?? "{}") as Session;
const cloud = QVMRCloud.getQVMRShareInstance();
const told: unknown[][] = [];

const { emit } = cloud;
cloud.emit = ((...event: Parameters<typeof emit>) => {
  if (!FREQUENT.has(event[0])) told.push(event);
  return emit.apply(cloud, event);
}) as typeof emit;
cloud.on("onUserVideoAvailable", (userID, isAvailable) => {
  if (isAvailable) void cloud.startRemoteView(userID, "other", CAMERA);
});

const captured: MediaStreamTrack[] = [];
const { mediaDevices } = navigator;
const getUserMedia = mediaDevices.getUserMedia.bind(mediaDevices);
mediaDevices.getUserMedia = async (constraints) => {
  const stream = await getUserMedia(constraints);
  captured.push(...stream.getTracks());
  return stream;
};
const { clone } = MediaStreamTrack.prototype;
MediaStreamTrack.prototype.clone = function () {
  const copy = clone.call(this);
  if (captured.includes(this)) captured.push(copy);
  return copy;
};

const cloudPage: CloudPage = {
  cloud,
  told,
  async enter(room) {
    const params = new QVMRParams(APP_ID, session.userID, session.userSig, 0, room);
    await cloud.enterRoom(params, QVMRAppScene.QVMRAppSceneVideoCall);
  },
  async call(room) {
    await cloudPage.enter(room);
    await cloud.enableAudioVolumeEvaluation(200);
    await Promise.all([cloud.startLocalAudio(), cloud.startLocalPreview("own")]);
  },
  isCapturing: () => captured.some(({ readyState }) => readyState === "live"),
};
Object.assign(window, { cloudPage });
