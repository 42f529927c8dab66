import { browserSupport } from "#media-cloud";

import { findLargestResolution, type Resolution } from "./camera-resolution.ts";

interface Device {
  readonly deviceId: string;
  readonly groupId: string;
  readonly kind: string;
  readonly label: string;
}

interface Camera extends Device {
  /** The largest; missing where the camera can't be opened. */
  resolution?: Resolution;
}

/** Empty where pages have no devices. */
export interface DeviceLists {
  readonly cameras?: Camera[];
  readonly microphones?: Device[];
  readonly speakers?: Device[];
  readonly hasCameraPermission?: boolean;
  readonly hasMicrophonePermission?: boolean;
}

/** Old browsers have names and fields of their own. */
type ListedDevice = Omit<MediaDeviceInfo, "kind"> & { readonly kind: string; readonly id?: string };

const KINDS: ReadonlyMap<string, string> = new Map([
  ["audio", "audioinput"],
  ["video", "videoinput"],
]);

/** The devices that the page may see, each with a label to show. */
export async function listDevices(): Promise<DeviceLists> {
  if (browserSupport.isUsedInHttpProtocol()) {
    console.error("you should use https");
    return {};
  }
  if (!browserSupport.isMediaDevicesSupported()) {
    console.error("navigator.mediaDevices is not supported on your browser");
    return {};
  }

  const listed = dropTwins(await navigator.mediaDevices.enumerateDevices());
  const cameras: Camera[] = pick(listed, "videoinput", "Camera");
  const microphones = pick(listed, "audioinput", "Microphone");
  const speakers = pick(listed, "audiooutput", "Speaker");
  // Labels are there only for those who may use the device, and so is a second device.
  const isAllowed = (kind: string, { length }: Device[]) =>
    length > 1 || listed.some((device) => toKind(device) === kind && device.label);
  const hasCameraPermission = isAllowed("videoinput", cameras);
  const hasMicrophonePermission = isAllowed("audioinput", microphones);

  if (hasCameraPermission)
    for (const camera of cameras) camera.resolution = await findLargestResolution(camera.deviceId);
  return { cameras, microphones, speakers, hasCameraPermission, hasMicrophonePermission };
}

/** Devices without a label can't be told apart: all of them stay. */
function dropTwins(devices: readonly ListedDevice[]): ListedDevice[] {
  const seen = new Set<string>();
  return devices.filter(({ deviceId, label, kind }) => {
    const key = JSON.stringify([deviceId, label, kind]);
    const isTwin = label !== "" && seen.has(key);
    seen.add(key);
    return !isTwin;
  });
}

function pick(devices: readonly ListedDevice[], kind: string, name: string): Device[] {
  return devices
    .filter((device) => toKind(device) === kind)
    .map(({ deviceId, id = "", groupId, label }, index) => ({
      kind,
      groupId,
      deviceId: deviceId || id,
      label: label || `${name} ${index + 1}`,
    }));
}

function toKind({ kind }: ListedDevice): string {
  return KINDS.get(kind) ?? kind;
}
