import { FacingMode, LocalTrackEvent } from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { environment } from "../base/platform/environment.ts";
import { performanceNow } from "../base/waiting.ts";
import type { VideoCaptureOptions } from "./capture.ts";
import { getCameras, getMicrophones, isKnownDevice, type DeviceRecord } from "./devices.ts";
import type { LocalTrack } from "./local-track.ts";

export const RecaptureMode = {
  /** Recovers at once, with another device when it must. */
  AUTO_SWITCH_NEW_DEVICE: 0,
  /** Waits until the very device is back. */
  WAIT_CURRENT_DEVICE: 1,
} as const;
export type RecaptureMode = (typeof RecaptureMode)[keyof typeof RecaptureMode];

/** In milliseconds. */
export const RECOVER_CAPTURE_INTERVAL = 2000;
/** How long a device may be silent or dark before it is captured anew. */
const MUTE_PATIENCE_MS = 5000;
/** When one device has needed so many recoveries, another one is taken. */
const RECOVERIES_PER_DEVICE = 3;
const DEVICE_LABELS = { audio: /mic|麦克风/, video: /camera|webcam/ };

/** How often each device was recovered, by its ID, for all tracks of the page. */
const recoveryCounts = new Map<string, number>();
innerEmitter.on(INNER_EVENT.SWITCH_DEVICE_SUCCESS, ({ track }) => {
  if (track.deviceId) recoveryCounts.delete(track.deviceId);
});

/** Captures a track's device anew when it falls silent or ends: nobody has to press anything. */
export class CaptureRecovery {
  private isRecapturing = false;
  private lastRecaptureTime = -Infinity;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly track: LocalTrack) {}

  /** Whether a real device feeds the track and is not being recovered already. */
  isNeedToRecapture(isMuteNotice = false): boolean {
    const { deviceId, sourceTrack } = this.track;
    // Safari on a Mac mutes a microphone that another page uses, and unmutes it by itself.
    const isTrusted = !(isMuteNotice && environment.IS_SAFARI && environment.IS_MAC);
    return Boolean(
      deviceId && sourceTrack && isDeviceTrack(sourceTrack) && !this.isRecapturing && isTrusted,
    );
  }

  handleMuted(): void {
    if (!this.isNeedToRecapture(true)) return;
    if (this.putOff(() => this.handleMuted())) return;

    this.startTimer(MUTE_PATIENCE_MS, () => {
      const isAsleep = (environment.IS_IOS || environment.IS_ANDROID) && document.hidden;
      if (this.track.sourceTrack?.muted && !isAsleep) void this.recover();
    });
  }

  handleUnmuted(): void {
    clearTimeout(this.timer);
  }

  handleEnded(): void {
    const { sourceTrack, recaptureMode } = this.track;
    if (sourceTrack?.readyState !== "ended" || !this.isNeedToRecapture()) return;
    if (recaptureMode !== RecaptureMode.AUTO_SWITCH_NEW_DEVICE) return;
    if (this.putOff(() => this.handleEnded())) return;

    this.track.emit(LocalTrackEvent.TRACK_ENDED);
    void this.recover();
  }

  /** Takes a device ID or the side that a camera faces. Tells of a failure by an event. */
  async recapture(wanted?: string, keepsOldSource = false): Promise<void> {
    const { track } = this;
    if (this.isRecapturing || !track.sourceTrack) return;

    track.log.warn("recapture trying");
    if (!keepsOldSource) track.sourceTrack.stop();
    this.isRecapturing = true;
    this.lastRecaptureTime = performanceNow();
    try {
      const options = await this.getCaptureOptions(wanted);
      // The track may have been closed while the devices were listed.
      if (!track.sourceTrack) return;

      await this.captureAnyCamera(options, keepsOldSource);
      track.log.warn("recapture success");
      track.emit(LocalTrackEvent.DEVICE_AUTO_RECOVERED, { deviceId: track.deviceId ?? "" });
      innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_RECAPTURE, { track });
    } catch (error) {
      track.log.warn(`recapture failed ${(error as Error).message}`);
      track.noteSource(false);
      track.emit(LocalTrackEvent.DEVICE_RECOVER_FAILED, error);
      innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_RECAPTURE, { track, error });
    } finally {
      this.isRecapturing = false;
    }
  }

  /** The device in use, or another one once it has failed too often. */
  async getRecoverCaptureDeviceId(): Promise<string | undefined> {
    const { track } = this;
    const facingMode = track.isAudio ? undefined : track.mediaTrack?.getSettings().facingMode;
    const { deviceId } = track;
    if (facingMode || !deviceId) return facingMode;

    const count = (recoveryCounts.get(deviceId) ?? 0) + 1;
    recoveryCounts.set(deviceId, count);
    if (count < RECOVERIES_PER_DEVICE || !track.enableAutoSwitchWhenRecapturing) return deviceId;

    const devices = await this.listDevices();
    const other = devices.find((device) => !recoveryCounts.has(device.deviceId));
    if (!other) return deviceId;

    track.log.warn(`${deviceId} capture fail ${count} times, change new ${other.deviceId}`);
    return other.deviceId;
  }

  stop(): void {
    clearTimeout(this.timer);
  }

  private async recover(): Promise<void> {
    await this.track.recapture(await this.getRecoverCaptureDeviceId());
  }

  /** Right after a recovery a new one waits; whatever called is then looked at again. */
  private putOff(handleAgain: () => void): boolean {
    if (performanceNow() - this.lastRecaptureTime >= RECOVER_CAPTURE_INTERVAL) return false;

    this.startTimer(RECOVER_CAPTURE_INTERVAL, handleAgain);
    return true;
  }

  private startTimer(delayMs: number, handle: () => void): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(handle, delayMs);
  }

  private async getCaptureOptions(wanted: string | undefined): Promise<VideoCaptureOptions> {
    if (wanted === FacingMode.user || wanted === FacingMode.environment)
      return { useExactDeviceId: true, facingMode: wanted };

    const devices = await this.listDevices();
    const isThere = devices.some(({ deviceId }) => deviceId === wanted);
    return { useExactDeviceId: true, deviceId: isThere ? wanted : undefined };
  }

  /** A camera that refuses gives way to another one; a microphone doesn't. */
  private async captureAnyCamera(
    options: VideoCaptureOptions,
    keepsOldSource: boolean,
  ): Promise<void> {
    const { track } = this;
    try {
      await track.capture(options, keepsOldSource);
    } catch (error) {
      const refused = options.deviceId ?? track.deviceId;
      const canChange =
        !track.isAudio && track.recaptureMode === RecaptureMode.AUTO_SWITCH_NEW_DEVICE;
      const cameras = canChange ? await this.listDevices() : [];
      const other = cameras.find(({ deviceId }) => deviceId !== refused);
      if (!other || !track.sourceTrack) throw error;

      await track.capture({ useExactDeviceId: true, deviceId: other.deviceId });
    }
  }

  private listDevices(): Promise<DeviceRecord[]> {
    return this.track.isAudio ? getMicrophones() : getCameras();
  }
}

function isDeviceTrack(track: MediaStreamTrack): boolean {
  if ("canvas" in track) return false;

  const kind = track.kind === "audio" ? "audio" : "video";
  const { deviceId = "" } = track.getSettings();
  return (
    DEVICE_LABELS[kind].test(track.label.toLowerCase()) || isKnownDevice(deviceId, `${kind}input`)
  );
}
