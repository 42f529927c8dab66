const PICTURE_TYPE = "image/jpeg";

export interface VideoFrame {
  readonly picture: string;
  readonly width: number;
  readonly height: number;
}

/** Takes the first picture out of a video that has none of its own. Undefined when the video cannot be read. */
export async function readFirstFrame(address: string): Promise<VideoFrame | undefined> {
  const video = document.createElement("video");
  video.crossOrigin = "anonymous";
  video.preload = "auto";
  video.muted = true;
  try {
    await new Promise((resolve, reject) => {
      video.onloadeddata = resolve;
      video.onerror = reject;
      video.src = address;
    });
    const { videoWidth: width, videoHeight: height } = video;
    const canvas = document.createElement("canvas");
    Object.assign(canvas, { width, height });
    canvas.getContext("2d")?.drawImage(video, 0, 0, width, height);
    return { picture: canvas.toDataURL(PICTURE_TYPE), width, height };
  } catch {
    return undefined;
  } finally {
    // Otherwise the rest of it is loaded too.
    video.removeAttribute("src");
    video.load();
  }
}
