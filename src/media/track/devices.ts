import { Emitter } from "#common";

import { CheckPermissionType, TIMER_TYPE } from "../base/enums.ts";
import { environment } from "../base/platform/environment.ts";
import { isMediaDevicesSupported, isUsedInHttpProtocol } from "../base/platform/media-devices.ts";
import { loggerManager } from "../base/reports/logger.ts";
import { TaskTimer } from "../base/task-timer.ts";
import { getAudioContext, resumeAudioContext } from "./audio/audio-context.ts";

export interface DeviceRecord {
  kind: MediaDeviceKind;
  deviceId: string;
  groupId: string;
  label: string;
  getCapabilities?(): MediaTrackCapabilities;
}

type DeviceKind = "audioInput" | "videoInput" | "audioOutput";
type DeviceEvents = {
  [Event in `${DeviceKind}${"Added" | "Removed"}`]: [device: DeviceRecord];
};

/** The ID that browsers give to whichever microphone the system has chosen. */
export const MICROPHONE_DEFAULT = "default";
const POLL_INTERVAL_MS = 10_000;
/** In seconds. Sound takes longer to reach headphones without a wire. */
const WIRELESS_LATENCY = 0.15;
const WIRELESS_LABEL = /bluetooth|air|wireless|bt|tws|buds|headset|headphone/i;

/** Every device that was ever listed, as its ID and kind. */
const knownDevices = new Set<string>();

export function isKnownDevice(deviceId: string, kind: MediaDeviceKind): boolean {
  return knownDevices.has(`${deviceId}_${kind}`);
}

/** With a permission to ask for, devices are captured for a moment if that is what gives them names. */
export async function getDevices(
  permission: CheckPermissionType = CheckPermissionType.NONE,
): Promise<DeviceRecord[]> {
  if (isUsedInHttpProtocol() || !isMediaDevicesSupported()) return [];

  const listed = await navigator.mediaDevices.enumerateDevices();
  const wanted = {
    audio: permission !== CheckPermissionType.CAMERA && hasBlankDevice(listed, "audioinput"),
    video: permission !== CheckPermissionType.MICROPHONE && hasBlankDevice(listed, "videoinput"),
  };
  const isAsking = permission !== CheckPermissionType.NONE && (wanted.audio || wanted.video);
  const devices = isAsking ? await listWhileCapturing(wanted) : listed;
  return devices.map(toRecord);
}

/** The devices of one kind as they were last listed. */
export class DeviceList {
  devices: DeviceRecord[] = [];

  constructor(private readonly kind: DeviceKind) {}

  hasDevice(deviceId: string): boolean {
    return this.devices.some((device) => device.deviceId === deviceId);
  }

  /** A single blank entry stood for devices that the page was not allowed to see: they aren't new. */
  update(devices: DeviceRecord[], emitter?: Emitter<DeviceEvents>): void {
    const previous = this.devices;
    const current = devices.filter((device) => device.kind === this.kind.toLowerCase());
    this.devices = current;
    if (!emitter || (previous.length === 1 && isDeviceWithoutId(previous[0]))) return;

    for (const device of findMissing(current, previous))
      announce(emitter, `${this.kind}Added`, device);
    for (const device of findMissing(previous, current))
      announce(emitter, `${this.kind}Removed`, device);
  }
}

/** Keeps the lists up to date and tells of every device that comes or goes. */
export class DeviceWatcher extends Emitter<DeviceEvents> {
  readonly audioInputs = new DeviceList("audioInput");
  readonly videoInputs = new DeviceList("videoInput");
  readonly audioOutputs = new DeviceList("audioOutput");

  constructor() {
    super();
    if (!isMediaDevicesSupported()) return;

    void this.init();
    const { mediaDevices } = navigator;
    if ("ondevicechange" in mediaDevices)
      mediaDevices.addEventListener("devicechange", () => this.update());
    else TaskTimer.run(TIMER_TYPE.INTERVAL, () => this.update(), { delay: POLL_INTERVAL_MS });
  }

  async init(): Promise<void> {
    this.setDevices(await getDevices());
  }

  async update(permission?: CheckPermissionType): Promise<this> {
    this.setDevices(await getDevices(permission), this);
    return this;
  }

  /** Whether sound goes through headphones without a wire, as far as can be told. */
  hasBlueTooth(): boolean {
    const latency = getAudioContext()?.outputLatency ?? 0;
    const devices = [...this.audioOutputs.devices, ...this.audioInputs.devices];
    return latency > WIRELESS_LATENCY || devices.some(({ label }) => WIRELESS_LABEL.test(label));
  }

  private setDevices(devices: DeviceRecord[], emitter?: this): void {
    for (const list of [this.audioInputs, this.videoInputs, this.audioOutputs])
      list.update(devices, emitter);
  }
}

export const deviceDetector = new DeviceWatcher();

export async function getMicrophones(isAsking = false): Promise<DeviceRecord[]> {
  const { MICROPHONE, NONE } = CheckPermissionType;
  const { audioInputs } = await deviceDetector.update(isAsking ? MICROPHONE : NONE);
  return audioInputs.devices;
}

export async function getCameras(isAsking = false): Promise<DeviceRecord[]> {
  const { CAMERA, NONE } = CheckPermissionType;
  const { videoInputs } = await deviceDetector.update(isAsking ? CAMERA : NONE);
  return videoInputs.devices;
}

/** Apple's browsers list no speakers, whatever they are allowed: there nobody is asked. */
export async function getSpeakers(isAsking = false): Promise<DeviceRecord[]> {
  const { MICROPHONE, NONE } = CheckPermissionType;
  const canAsk = isAsking && !environment.IS_IOS && !environment.IS_SAFARI;
  const { audioOutputs } = await deviceDetector.update(canAsk ? MICROPHONE : NONE);
  return audioOutputs.devices;
}

/** Whether the system's choice is still the same microphone: its own ID is always "default". */
export async function isDefaultMicrophoneUnchanged(
  groupId: string,
  label?: string,
): Promise<boolean> {
  const microphones = await getMicrophones();
  const chosen = microphones.find(({ deviceId }) => deviceId === MICROPHONE_DEFAULT);
  return chosen?.groupId === groupId && (!label || chosen.label === label);
}

/** Devices are listed so before the page may use any. */
export function isDeviceWithoutId({ deviceId, groupId }: DeviceRecord): boolean {
  return deviceId === "" && groupId === "";
}

function hasBlankDevice(devices: MediaDeviceInfo[], kind: MediaDeviceKind): boolean {
  return devices.some((device) => device.kind === kind && isDeviceWithoutId(device));
}

async function listWhileCapturing(constraints: MediaStreamConstraints): Promise<MediaDeviceInfo[]> {
  const { mediaDevices } = navigator;
  let stream: MediaStream | undefined;
  try {
    stream = await mediaDevices.getUserMedia(constraints);
    if (constraints.audio) void resumeAudioContext();
  } catch (error) {
    loggerManager.debug("capture before getDevices failed: ", error);
  }
  try {
    return await mediaDevices.enumerateDevices();
  } finally {
    for (const track of stream?.getTracks() ?? []) track.stop();
  }
}

function toRecord(device: MediaDeviceInfo, index: number): DeviceRecord {
  const { kind, deviceId, groupId, label } = device;
  if (deviceId) knownDevices.add(`${deviceId}_${kind}`);
  const record: DeviceRecord = { kind, deviceId, groupId, label: label || `${kind}_${index}` };
  const input = device as Partial<InputDeviceInfo>;
  if (input.getCapabilities) record.getCapabilities = () => input.getCapabilities!.call(device);
  return record;
}

function findMissing(devices: DeviceRecord[], others: DeviceRecord[]): DeviceRecord[] {
  const known = new Set(others.map(({ deviceId }) => deviceId));
  return devices.filter(({ deviceId }) => deviceId && !known.has(deviceId));
}

function announce(
  emitter: Emitter<DeviceEvents>,
  event: keyof DeviceEvents,
  device: DeviceRecord,
): void {
  loggerManager.warn(`${event}: ${JSON.stringify(device)}`);
  emitter.emit(event, device);
}
