import {
  deviceDetector,
  getMicrophones,
  getSpeakers,
  isDeviceWithoutId,
  type DeviceRecord,
} from "../track/devices.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { environment } from "../base/platform/environment.ts";
import { BASE_DOC_URL } from "../base/settings.ts";
import type { LocalTrack } from "../track/local-track.ts";
import type { QVMR } from "./media-client.ts";
import { PublicConstant } from "./public-constants.ts";

const SYSTEM_CHOICE = "default";
/** Android has them among its microphones: whoever speaks into one hears through its other end. */
const ANDROID_OUTPUTS: readonly string[] = [PublicConstant.SPEAKER, PublicConstant.HEADSET];

/** What the page's sound comes out of, as far as it is known; the same for all clients. */
let activeSpeaker: DeviceRecord | undefined;

/** Through which device a client is heard. */
export class Speaker {
  /** The one that was chosen for this client. */
  deviceId: string | undefined;

  constructor(private readonly client: QVMR) {
    deviceDetector.on("audioOutputAdded", this.handleAdded, this);
    deviceDetector.on("audioOutputRemoved", this.handleRemoved, this);
  }

  async findActive(): Promise<void> {
    if (activeSpeaker && !isDeviceWithoutId(activeSpeaker)) {
      this.tellActive(activeSpeaker);
      return;
    }

    const [first] = await getSpeakers();
    if (first && !isDeviceWithoutId(first)) this.setActive(first);
    else innerEmitter.on(INNER_EVENT.LOCAL_TRACK_CAPTURE_SUCCESS, this.handleCaptured, this);
  }

  async choose(deviceId: string): Promise<void> {
    const speaker = (await getSpeakers()).find((device) => device.deviceId === deviceId);
    if (speaker) {
      this.client._setCurrentSpeaker(deviceId);
      this.setActive(speaker);
    }
    this.client._log.warn(
      `the 'setCurrentSpeaker' method of the instance will be deprecated in the future, please use 'QVMR.setCurrentSpeaker' instead. For more information, please visit: ${BASE_DOC_URL}/en/QVMR.html#.setCurrentSpeaker`,
    );
  }

  /** Sends all that this client plays to the device. */
  apply(deviceId: string): void {
    const { _localAudio, _screenShare, room } = this.client;
    this.deviceId = deviceId;
    const remoteTracks = [...room.remotePublishedUserMap.values()].map(
      ({ remoteAudioTrack }) => remoteAudioTrack,
    );
    for (const track of [_localAudio.track, _screenShare.audioTrack, ...remoteTracks]) {
      track
        ?.setAudioOutput(deviceId)
        .catch((error: unknown) => track.log.warn("the chosen speaker can't be used", error));
    }
  }

  tellActive(device: DeviceRecord): void {
    this.client.emit("device-changed", { type: "speaker", action: "active", device });
  }

  destroy(): void {
    innerEmitter.off(INNER_EVENT.LOCAL_TRACK_CAPTURE_SUCCESS, this.handleCaptured, this);
    deviceDetector.off("audioOutputAdded", this.handleAdded, this);
    deviceDetector.off("audioOutputRemoved", this.handleRemoved, this);
  }

  private setActive(device: DeviceRecord): void {
    activeSpeaker = device;
    this.tellActive(device);
  }

  /** Devices get their names with the first permission to use one. */
  private handleCaptured({ track }: { track: LocalTrack }): void {
    if (!track.isAudio || (activeSpeaker && !isDeviceWithoutId(activeSpeaker))) return;

    innerEmitter.off(INNER_EVENT.LOCAL_TRACK_CAPTURE_SUCCESS, this.handleCaptured, this);
    void this.findActive();
  }

  /** The system may choose a new device by itself; it is called "default" all the same. */
  private async handleAdded(device: DeviceRecord): Promise<void> {
    // Another client of the page may note the change while this one looks.
    const active = activeSpeaker;
    this.client.emit("device-changed", { type: "speaker", action: "add", device });
    if (active?.deviceId !== SYSTEM_CHOICE) return;

    const speakers = await getSpeakers();
    const chosen = speakers.find(({ deviceId }) => deviceId === SYSTEM_CHOICE);
    if (chosen && chosen.groupId !== active.groupId) this.setActive(chosen);
  }

  private async handleRemoved(device: DeviceRecord): Promise<void> {
    const active = activeSpeaker;
    this.client.emit("device-changed", { type: "speaker", action: "remove", device });
    const [first] = await getSpeakers();
    if (!first || !active || first.groupId === active.groupId) return;

    const isActiveGone = device.deviceId === active.deviceId;
    const isSystemChoice = [active, first].every(({ deviceId }) => deviceId === SYSTEM_CHOICE);
    if (isActiveGone || isSystemChoice) this.setActive(first);
  }
}

/** Chooses the speaker of all clients. An ID that nobody knows changes nothing. */
export async function setSpeakerOfAll(clients: Iterable<QVMR>, deviceId: string): Promise<void> {
  if (environment.IS_ANDROID && ANDROID_OUTPUTS.includes(deviceId)) {
    const microphone = (await getMicrophones(true)).find(({ label }) => label === deviceId);
    if (!microphone) return;
    for (const client of clients) {
      if (!client._localAudio.track) continue;
      client
        .updateLocalAudio({ option: { microphoneId: microphone.deviceId } })
        .catch(() => undefined);
    }
    return;
  }

  const speaker = (await getSpeakers()).find((device) => device.deviceId === deviceId);
  if (!speaker) return;
  activeSpeaker = speaker;
  for (const client of clients) {
    client._setCurrentSpeaker(deviceId);
    client._speaker.tellActive(speaker);
  }
}
