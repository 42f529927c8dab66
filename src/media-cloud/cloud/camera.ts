import type { LocalVideoOptions, QVMR, Views } from "#media";

import { QVMRVideoFillMode, QVMRVideoMirrorType } from "../types/enumerations.ts";
import { ignoreAbort, startOrUpdate } from "./failures.ts";
import {
  changeProfile,
  type EncoderParams,
  type PictureProfile,
  type RenderParams,
  toObjectFit,
} from "./picture-settings.ts";

type Mirror = NonNullable<LocalVideoOptions["option"]>["mirror"];

const PROFILE: PictureProfile = { width: 640, height: 360, frameRate: 15, bitrate: 550 };
const SMALL_PROFILE: PictureProfile = { width: 160, height: 90, frameRate: 15, bitrate: 100 };

/** The user's camera: what the room sees of it, and a test that nobody else sees. Settings outlive each start. */
export class Camera {
  deviceID: string | undefined;
  isPublished = true;
  qosPreference: "smooth" | "clear" | undefined;
  /** Whether others see the picture mirrored. Until that is said, they see what the user sees. */
  isMirroredForOthers: boolean | undefined;
  isFront = true;

  /** Phones choose by the side that a camera looks to, computers by the device. */
  private isChosenBySide = false;
  private view: Views | undefined;
  private testView: Views | undefined;
  private profile = PROFILE;
  private smallProfile = SMALL_PROFILE;
  private hasSmallPicture = false;
  private mirrorType = QVMRVideoMirrorType.QVMRVideoMirrorType_Auto;
  private fillMode = QVMRVideoFillMode.QVMRVideoFillMode_Fill;
  /** Is sent in place of the camera's. */
  private otherTrack: MediaStreamTrack | undefined;

  constructor(
    private readonly client: QVMR,
    private readonly testClient: QVMR,
  ) {}

  async start(view: Views | undefined, isFront?: boolean): Promise<void> {
    if (typeof isFront === "boolean") {
      this.isChosenBySide = true;
      this.isFront = isFront;
    }
    this.view = view;
    await startOrUpdate(
      () => this.client.startLocalVideo(this.getOptions()),
      () => this.client.updateLocalVideo(this.getOptions()),
    );
  }

  /** Tells a running camera the present settings. */
  async update(): Promise<void> {
    await ignoreAbort(this.client.updateLocalVideo(this.getOptions()));
  }

  async stop(): Promise<void> {
    this.view = undefined;
    this.otherTrack = undefined;
    await this.client.stopLocalVideo();
  }

  async showIn(view: Views | undefined): Promise<void> {
    this.view = view;
    await this.update();
  }

  async switchTo(deviceID: string): Promise<void> {
    const previousID = this.deviceID;
    this.deviceID = deviceID;
    try {
      await this.update();
      await this.updateTest();
    } catch (error) {
      // Another one may have been chosen meanwhile.
      if (this.deviceID === deviceID) this.deviceID = previousID;
      throw error;
    }
  }

  async setEncoder(params: EncoderParams): Promise<void> {
    this.profile = changeProfile(this.profile, params);
    await this.update();
    await this.updateTest();
  }

  async setSmallPicture(isEnabled: boolean, params: EncoderParams = {}): Promise<void> {
    this.hasSmallPicture = isEnabled;
    if (isEnabled) this.smallProfile = changeProfile(this.smallProfile, params);
    await this.update();
  }

  async setRendering({ mirrorType, fillMode }: RenderParams): Promise<void> {
    this.mirrorType = mirrorType ?? this.mirrorType;
    this.fillMode = fillMode ?? this.fillMode;
    await this.update();
    await this.updateTest();
  }

  /** Fails while the camera runs: only one of them can be sent. Without a track it is the camera. */
  async publishInstead(track: MediaStreamTrack | undefined): Promise<void> {
    this.otherTrack = track;
    await this.client.startLocalVideo(this.getOptions());
  }

  /** With a track, only while that one is sent. */
  async endOtherTrack(track = this.otherTrack): Promise<void> {
    if (track !== this.otherTrack) return;

    this.otherTrack = undefined;
    await this.client.stopLocalVideo();
  }

  async startTest(view: Views): Promise<void> {
    this.testView = view;
    await startOrUpdate(
      () => this.testClient.startLocalVideo(this.getTestOptions()),
      () => this.testClient.updateLocalVideo(this.getTestOptions()),
    );
  }

  async stopTest(): Promise<void> {
    this.testView = undefined;
    await this.testClient.stopLocalVideo();
  }

  private async updateTest(): Promise<void> {
    await ignoreAbort(this.testClient.updateLocalVideo(this.getTestOptions()));
  }

  private getOptions(): LocalVideoOptions {
    return {
      view: this.view,
      publish: this.isPublished,
      option: {
        ...this.getLook(),
        ...this.getSource(),
        small: this.hasSmallPicture && this.smallProfile,
        qosPreference: this.qosPreference,
      },
    };
  }

  private getTestOptions(): LocalVideoOptions {
    return {
      view: this.testView,
      publish: false,
      option: { ...this.getLook(), cameraId: this.deviceID },
    };
  }

  private getLook(): LocalVideoOptions["option"] {
    const { profile, fillMode } = this;
    return { profile, fillMode: toObjectFit(fillMode), mirror: this.getMirror() };
  }

  private getSource(): LocalVideoOptions["option"] {
    if (this.otherTrack) return { videoTrack: this.otherTrack };
    return this.isChosenBySide ? { useFrontCamera: this.isFront } : { cameraId: this.deviceID };
  }

  private getMirror(): Mirror {
    const isMirrored = this.isMirroredForUser();
    if (this.isMirroredForOthers ?? isMirrored) return isMirrored ? "both" : "publish";
    return isMirrored && "view";
  }

  /** People know themselves from mirrors; what a phone's back camera sees, they know as it is. */
  private isMirroredForUser(): boolean {
    switch (this.mirrorType) {
      case QVMRVideoMirrorType.QVMRVideoMirrorType_Auto:
        return !this.isChosenBySide || this.isFront;
      case QVMRVideoMirrorType.QVMRVideoMirrorType_Enable:
        return true;
      default:
        return false;
    }
  }
}
