/*
 * Keeps a local track supplied when its microphone or camera disappears. A removal reported by the
 * detector leads either straight to a recapture from another device, or to a second listener that
 * recaptures once a suitable device is added. The track's recapture mode decides whether any
 * device will do or only the lost one.
 */
import { RecaptureMode } from "./capture-recovery.ts";
import { deviceDetector, getCameras, getMicrophones, type DeviceRecord } from "./devices.ts";
import type { LocalTrack } from "./local-track.ts";
import { recordDeviceLoss } from "./monitor-events.ts";

/** Takes another device when the one in use is unplugged, or waits for one to be plugged in. */
export class DeviceLoss {
  constructor(private readonly track: LocalTrack) {}

  watch(): void {
    deviceDetector.on(`${this.input}Removed`, this.handleRemoved, this);
  }

  stop(): void {
    // Both go, since the track may be stopped while it still waits for a device.
    deviceDetector.off(`${this.input}Removed`, this.handleRemoved, this);
    deviceDetector.off(`${this.input}Added`, this.handleAdded, this);
  }

  private get input(): "audioInput" | "videoInput" {
    return `${this.track.kind}Input`;
  }

  private get deviceName(): string {
    return this.track.isAudio ? "microphone" : "camera";
  }

  private get isWaitingForSame(): boolean {
    return this.track.recaptureMode === RecaptureMode.WAIT_CURRENT_DEVICE;
  }

  private async handleRemoved(device: DeviceRecord): Promise<void> {
    const { track } = this;
    // Removals are announced for every device of this kind, so those that the track doesn't use
    // are passed over.
    if (device.deviceId !== track.deviceId || track.isUseCustomSource) return;

    const mode = this.isWaitingForSame ? "WAIT_CURRENT_DEVICE" : "AUTO_SWITCH_NEW_DEVICE";
    track.log.warn(
      `RecaptureMode: ${mode}. Current ${this.deviceName} is lost: ${JSON.stringify(device)}`,
    );
    const other = this.isWaitingForSame ? undefined : await this.findOther();
    if (other) {
      await track.recapture(other.deviceId);
      return;
    }
    track.noteSource(false);
    deviceDetector.on(`${this.input}Added`, this.handleAdded, this);
  }

  private async findOther(): Promise<DeviceRecord | undefined> {
    const { userId, kind, isAudio } = this.track;
    recordDeviceLoss(userId, kind);
    // This updates the detector's lists again, but the lost device has already left them and isn't
    // announced twice. An empty list gives undefined, and then `handleRemoved` waits.
    const [first] = await (isAudio ? getMicrophones() : getCameras());
    return first;
  }

  private async handleAdded(device: DeviceRecord): Promise<void> {
    const { track } = this;
    if (this.isWaitingForSame && device.deviceId !== track.deviceId) return;

    // Taken off before the recapture is awaited: if two devices are added at once, only the first
    // is captured.
    deviceDetector.off(`${this.input}Added`, this.handleAdded, this);
    track.log.warn(`${this.deviceName} added: ${JSON.stringify(device)}`);
    await track.recapture(device.deviceId);
  }
}
