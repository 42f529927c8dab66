export interface Resolution {
  readonly maxWidth?: number;
  readonly maxHeight?: number;
  /** Missing where the browser tells only what the camera does at present. */
  readonly maxFrameRate?: number;
}

/** No camera has more, and each comes as close as it can. */
const LARGEST = { width: 7680, height: 4320 };

/** Opens the camera for a moment. Nothing when it can't be opened. */
export async function findLargestResolution(deviceId: string): Promise<Resolution | undefined> {
  let track: MediaStreamTrack | undefined;
  try {
    const video = { ...LARGEST, deviceId: deviceId ? { exact: deviceId } : undefined };
    const stream = await navigator.mediaDevices.getUserMedia({ audio: false, video });
    [track] = stream.getVideoTracks();
    const { width, height, frameRate } = track.getCapabilities?.() ?? {};
    if (width?.max && height?.max && frameRate?.max)
      return { maxWidth: width.max, maxHeight: height.max, maxFrameRate: frameRate.max };

    const settings = track.getSettings();
    return { maxWidth: settings.width, maxHeight: settings.height };
  } catch (error) {
    console.error(error);
    return undefined;
  } finally {
    track?.stop();
  }
}
