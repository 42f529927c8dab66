import { type QVMRCloud, type QVMRDeviceInfo, QVMRDeviceType } from "#media-cloud";

import type { UsageLog } from "./module.ts";
import type { DevicePermissions } from "./permissions.ts";

export type DeviceKind = "camera" | "microphone" | "speaker";

/** What is told when devices come, go or change places. */
export interface DeviceUpdateInfo {
  readonly cameraList: readonly QVMRDeviceInfo[];
  readonly microphoneList: readonly QVMRDeviceInfo[];
  readonly speakerList: readonly QVMRDeviceInfo[];
  readonly currentCamera: QVMRDeviceInfo;
  readonly currentMicrophone: QVMRDeviceInfo;
  readonly currentSpeaker: QVMRDeviceInfo;
}

/** Callers have several words for the same device. */
const KINDS: ReadonlyMap<string, DeviceKind> = new Map([
  ["camera", "camera"],
  ["video", "camera"],
  ["microphone", "microphone"],
  ["microphones", "microphone"],
  ["audio", "microphone"],
  ["speaker", "speaker"],
]);
const KINDS_BY_TYPE: ReadonlyMap<QVMRDeviceType, DeviceKind> = new Map([
  [QVMRDeviceType.QVMRDeviceTypeCamera, "camera"],
  [QVMRDeviceType.QVMRDeviceTypeMic, "microphone"],
  [QVMRDeviceType.QVMRDeviceTypeSpeaker, "speaker"],
]);

/** The cameras, microphones and speakers that a call can use. */
export class EngineDevices {
  private readonly lists = new Map<DeviceKind, readonly QVMRDeviceInfo[]>();

  constructor(
    private readonly cloud: QVMRCloud,
    private readonly permissions: DevicePermissions,
    private readonly logger: UsageLog,
    private readonly tell: (update: DeviceUpdateInfo) => void,
  ) {}

  /**
   * Fails when the browser refuses the device. One that is allowed already isn't opened for its list: some browsers
   * would then take it from the call that runs.
   */
  async list(word: string): Promise<readonly QVMRDeviceInfo[]> {
    this.logger.info("getDeviceList.start", { type: "api", text: { data: { deviceType: word } } });
    const kind = KINDS.get(word);
    if (!kind) return [];

    if (!this.isAllowed(kind)) {
      const isCamera = kind === "camera";
      await this.permissions.check(
        isCamera ? { video: true, isThrowVideoError: true } : { audio: true },
      );
    }
    const list = await this.readList(kind);
    this.lists.set(kind, list);
    return list;
  }

  /** Answers false for a word that names no device. */
  async switchTo(word: string, deviceID: string): Promise<unknown> {
    const data = { deviceType: word, deviceId: deviceID };
    this.logger.info("switchDevice.start", { type: "api", text: { data } });
    const result = await this.choose(KINDS.get(word), deviceID);
    this.tellUpdate();
    return result;
  }

  /** However often it is asked for, each change is told once. */
  watch(): void {
    this.cloud.on("onDeviceChange", this.handleChange);
  }

  unwatch(): void {
    this.cloud.off("onDeviceChange", this.handleChange);
  }

  /** Nobody's microphone or camera opens because a device has come or gone. Each call begins with new lists. */
  private readonly handleChange = async (_: string, type: QVMRDeviceType): Promise<void> => {
    try {
      const kind = KINDS_BY_TYPE.get(type);
      if (kind && this.isAllowed(kind)) this.lists.set(kind, await this.readList(kind));
      this.tellUpdate();
    } catch (error) {
      this.logger.warn("onDeviceChange.fail", { text: { error } });
    }
  };

  private isAllowed(kind: DeviceKind): boolean {
    return this.permissions.granted[kind === "camera" ? "video" : "audio"];
  }

  private tellUpdate(): void {
    const update: DeviceUpdateInfo = {
      cameraList: this.lists.get("camera") ?? [],
      microphoneList: this.lists.get("microphone") ?? [],
      speakerList: this.lists.get("speaker") ?? [],
      currentCamera: this.cloud.getCurrentCameraDevice(),
      currentMicrophone: this.cloud.getCurrentMicDevice(),
      currentSpeaker: this.cloud.getCurrentSpeakerDevice(),
    };
    this.logger.info("QEPCallEvent.DEVICED_UPDATED", { type: "event", text: { data: update } });
    this.tell(update);
  }

  private readList(kind: DeviceKind): Promise<QVMRDeviceInfo[]> {
    switch (kind) {
      case "camera":
        return this.cloud.getCameraDevicesList();
      case "microphone":
        return this.cloud.getMicDevicesList();
      case "speaker":
        return this.cloud.getSpeakerDevicesList();
    }
  }

  private async choose(kind: DeviceKind | undefined, deviceID: string): Promise<unknown> {
    switch (kind) {
      case "camera":
        return this.cloud.setCurrentCameraDevice(deviceID);
      case "microphone":
        return this.cloud.setCurrentMicDevice(deviceID);
      case "speaker":
        return this.cloud.setCurrentSpeakerDevice(deviceID);
      default:
        return false;
    }
  }
}
