import { isPC } from "#common";

import {
  BLUR_LEVEL,
  CallButtonState,
  CallCameraPosition,
  CallDeviceType,
  CallMediaType,
  type CallVideoResolution,
  LOCAL_VIDEO,
  LOG_PREFIX,
} from "../constants.ts";
import type { CallDevice } from "../store/call-state.ts";
import { CallStore } from "../store/call-store.ts";
import type { CallEngine } from "./call-engine.ts";
import { updateDeviceList } from "./device-lists.ts";
import type { EngineLogin } from "./engine-login.ts";
import { changeLocalUser } from "./participants.ts";
import { handleDevicePermissionError } from "./permissions.ts";
import type { PresentCall } from "./present-call.ts";

/** The user's own camera, microphone and speaker during a call. What fails is logged, and the call goes on. */
export class CallMedia {
  private readonly store = CallStore.getInstance();
  /** What the user has closed stays closed as long as this call, whatever would open it by itself. */
  private isCameraKeptClosed = (): boolean => false;
  private isMicrophoneKeptClosed = (): boolean => false;

  constructor(
    private readonly login: EngineLogin,
    private readonly presentCall: PresentCall,
  ) {}

  /**
   * Once the engine has taken the call. The microphone is on from here, so that it can be muted while it rings. The
   * other side may make a video call of it, but the camera is that of the user who has asked for one.
   */
  async start(askedType: CallMediaType): Promise<void> {
    const isPresent = this.presentCall.join();
    changeLocalUser({ isEnter: true, isAudioAvailable: !this.isMicrophoneKeptClosed() });
    await this.applyVideoResolution();

    const { callMediaType, customUIConfig } = this.store.getData("call");
    const isCameraWanted =
      customUIConfig.button.camera?.state !== CallButtonState.Close && !this.isCameraKeptClosed();
    const isVideoCall = Math.min(askedType, callMediaType) === CallMediaType.VIDEO;
    if (isPresent() && isVideoCall && isCameraWanted) await this.openCamera(LOCAL_VIDEO);
    if (!isPresent()) return;

    const engine = this.login.requireEngine();
    void updateDeviceList(engine, CallDeviceType.SPEAKER);
    void updateDeviceList(engine, CallDeviceType.MICROPHONE);
  }

  /** Once the others can hear the user. */
  async openMicrophoneUnlessClosed(): Promise<void> {
    if (!this.isMicrophoneKeptClosed()) await this.openMicrophone();
  }

  /** Does nothing while there is no room for pictures. */
  async openCamera(viewID: string): Promise<void> {
    if (this.store.getData("call", "isSoundAlone")) return;

    this.isCameraKeptClosed = () => false;
    await this.presentCall.attempt("openCamera", async (engine, isPresent) => {
      try {
        const isFront = this.store.getData("call", "cameraPosition") === CallCameraPosition.FRONT;
        await (isPC ? engine.openCamera(viewID) : engine.openCamera(viewID, isFront));
        if (!isPresent()) return;

        changeLocalUser({ isVideoAvailable: true });
        if (this.store.getData("call", "isSoundAlone")) await this.closeCamera();
        // Not sooner: the browser opens a camera that it hasn't allowed yet to tell its name.
        void updateDeviceList(engine, CallDeviceType.CAMERA);
      } catch (error) {
        if (isPresent()) handleDevicePermissionError(error, CallMediaType.VIDEO, engine);
        throw error;
      }
    });
  }

  async closeCamera(): Promise<void> {
    this.isCameraKeptClosed = this.presentCall.join();
    await this.presentCall.attempt("closeCamera", async (engine, isPresent) => {
      await engine.closeCamera();
      if (isPresent()) changeLocalUser({ isVideoAvailable: false });
    });
  }

  async switchCamera(): Promise<void> {
    await this.presentCall.attempt("switchCamera", async (engine, isPresent) => {
      const { FRONT, BACK } = CallCameraPosition;
      const position = this.store.getData("call", "cameraPosition") === BACK ? FRONT : BACK;
      await engine.switchCamera(position);
      if (isPresent()) this.store.update("call", "cameraPosition", position);
    });
  }

  async openMicrophone(): Promise<void> {
    this.isMicrophoneKeptClosed = () => false;
    await this.presentCall.attempt("openMicrophone", async (engine, isPresent) => {
      try {
        await engine.openMicrophone();
        if (isPresent()) changeLocalUser({ isAudioAvailable: true });
      } catch (error) {
        if (isPresent()) {
          changeLocalUser({ isAudioAvailable: false });
          handleDevicePermissionError(error, CallMediaType.AUDIO, engine);
        }
        throw error;
      }
    });
  }

  async closeMicrophone(): Promise<void> {
    this.isMicrophoneKeptClosed = this.presentCall.join();
    await this.presentCall.attempt("closeMicrophone", async (engine, isPresent) => {
      await engine.closeMicrophone();
      if (isPresent()) changeLocalUser({ isAudioAvailable: false });
    });
  }

  async muteSpeaker(): Promise<void> {
    await this.presentCall.attempt("muteSpeaker", (engine, isPresent) =>
      this.mute(true, engine, isPresent),
    );
  }

  async unMuteSpeaker(): Promise<void> {
    await this.presentCall.attempt("unMuteSpeaker", (engine, isPresent) =>
      this.mute(false, engine, isPresent),
    );
  }

  async setBlurBackground(isOn: boolean): Promise<void> {
    await this.presentCall.attempt("setBlurBackground", async (engine, isPresent) => {
      await engine.setBlurBackground(isOn ? BLUR_LEVEL : 0);
      if (isPresent()) this.store.update("call", "enableVirtualBackground", isOn);
    });
  }

  async switchDevice(device: { deviceType: string; deviceId: string }): Promise<void> {
    await this.presentCall.attempt("switchDevice", (engine) => engine.switchDevice(device));
  }

  /** A refused device is told to the user. The call goes on. */
  async getDeviceList(kind: string): Promise<readonly CallDevice[]> {
    const engine = this.login.requireEngine();
    try {
      return await engine.getDeviceList(kind);
    } catch (error) {
      handleDevicePermissionError(error, CallMediaType.AUDIO, engine);
      console.warn(`${LOG_PREFIX}getDeviceList failed, error: `, error);
      throw error;
    }
  }

  async setVideoResolution(resolution: CallVideoResolution): Promise<void> {
    if (!resolution) return;

    this.store.update("call", "videoResolution", resolution);
    // Every call begins with telling the engine.
    if (this.login.engine) await this.applyVideoResolution();
  }

  private async applyVideoResolution(): Promise<void> {
    await this.presentCall.attempt("setVideoQuality", (engine) =>
      engine.setVideoQuality(this.store.getData("call", "videoResolution")),
    );
  }

  private async mute(
    isMuted: boolean,
    engine: CallEngine,
    isPresent: () => boolean,
  ): Promise<void> {
    await engine.getQVMRCloudInstance().muteAllRemoteAudio(isMuted);
    if (isPresent()) this.store.update("call", "isMuteSpeaker", isMuted);
  }
}
