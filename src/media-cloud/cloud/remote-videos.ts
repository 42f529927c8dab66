import { ErrorCode, type QVMR, type RemoteVideoOptions, RtcError, type Views } from "#media";

import { QVMRVideoMirrorType, QVMRVideoStreamType } from "../types/enumerations.ts";
import { ignoreAbort, startOrUpdate } from "./failures.ts";
import type { LostPeople } from "./lost-people.ts";
import { type RenderParams, toObjectFit, toStreamName } from "./picture-settings.ts";

export interface RemoteRenderParams extends RenderParams {
  readonly view?: Views;
  /** Whether the smaller picture of a camera will do. */
  readonly small?: boolean;
}

const EVERYBODY = "*";
const MAIN = QVMRVideoStreamType.QVMRVideoStreamTypeBig;

/** Whose pictures are seen, where and how. What was said of a picture is kept, also while it isn't there. */
export class RemoteVideos {
  private readonly videos = new Map<string, RemoteVideoOptions>();

  constructor(
    private readonly client: QVMR,
    private readonly lostPeople: LostPeople,
  ) {}

  /** Does nothing while the other shows no picture: it is to be called again when one has come. */
  async show(userID: string, streamType: QVMRVideoStreamType, view?: Views): Promise<void> {
    const small = streamType === QVMRVideoStreamType.QVMRVideoStreamTypeSmall;
    const video = this.configure(userID, streamType, { view, small });
    this.lostPeople.handleWish(userID, toStreamName(streamType), true);
    await ignoreMissing(
      startOrUpdate(
        () => this.client.startRemoteVideo(video),
        () => this.client.updateRemoteVideo(video),
      ),
    );
  }

  async update(
    userID: string,
    streamType: QVMRVideoStreamType,
    params: RemoteRenderParams,
  ): Promise<void> {
    const video = this.configure(userID, streamType, params);
    await ignoreMissing(this.client.updateRemoteVideo(video));
  }

  async hide(userId: string, streamType: QVMRVideoStreamType): Promise<void> {
    const streamName = toStreamName(streamType);
    this.lostPeople.handleWish(userId, streamName, false);
    await this.client.stopRemoteVideo({ userId, streamType: streamName });
  }

  async hideAll(): Promise<void> {
    for (const stream of ["main", "sub"] as const) {
      this.lostPeople.handleWish(EVERYBODY, stream, false);
    }
    await this.client.stopRemoteVideo({ userId: EVERYBODY });
  }

  /** Nothing is received of a picture that is muted. */
  async muteVideo(
    userID: string,
    isMuted: boolean,
    streamType: QVMRVideoStreamType,
  ): Promise<void> {
    if (isMuted) await this.hide(userID, streamType);
    else if (this.find(userID, streamType)) await this.show(userID, streamType);
  }

  hasView(userID: string): boolean {
    return this.find(userID, MAIN)?.view !== undefined;
  }

  /** The other user's camera gets the view and the look that the first one's had. */
  passOnView(userID: string, otherID: string): void {
    const video = this.find(userID, MAIN);
    if (!video) return;

    this.videos.set(getKey(otherID, MAIN), { ...video, userId: otherID });
    this.videos.delete(getKey(userID, MAIN));
  }

  private find(userID: string, streamType: QVMRVideoStreamType): RemoteVideoOptions | undefined {
    return this.videos.get(getKey(userID, streamType));
  }

  /** Only what is given changes. */
  private configure(
    userId: string,
    streamType: QVMRVideoStreamType,
    params: RemoteRenderParams,
  ): RemoteVideoOptions {
    const video = this.find(userId, streamType) ?? {
      userId,
      streamType: toStreamName(streamType),
      option: { mirror: false, fillMode: "contain" },
    };
    const { view, mirrorType, fillMode, small } = params;
    const option = { ...video.option };
    if (typeof mirrorType === "number") {
      option.mirror = mirrorType === QVMRVideoMirrorType.QVMRVideoMirrorType_Enable;
    }
    if (typeof fillMode === "number") option.fillMode = toObjectFit(fillMode);
    if (typeof small === "boolean") option.small = small;

    const configured: RemoteVideoOptions = { ...video, view: view ?? video.view, option };
    this.videos.set(getKey(userId, streamType), configured);
    return configured;
  }
}

function getKey(userID: string, streamType: QVMRVideoStreamType): string {
  return `${userID}_${toStreamName(streamType)}`;
}

/** The media client refuses what concerns a picture that isn't there, or not shown. */
async function ignoreMissing(operation: Promise<void>): Promise<void> {
  try {
    await ignoreAbort(operation);
  } catch (error) {
    if (!(error instanceof RtcError) || error.code !== ErrorCode.INVALID_OPERATION) throw error;
  }
}
