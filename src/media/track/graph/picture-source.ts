import { environment } from "../../base/platform/environment.ts";
import { isRequestVideoFrameCallbackSupported } from "../../base/platform/features.ts";
import { delay } from "../../base/waiting.ts";
import type { ImageSourceNode } from "./image-source.ts";
import type { VideoContext } from "./video-context.ts";

/** A camera that sleeps must not hold up what is drawn over it. */
const MAX_WAIT_FOR_PICTURE_MS = 1000;

/** Brings what a camera, a screen or somebody else's canvas shows. */
export function createPictureSource(
  context: VideoContext,
  picture: MediaStreamTrack | HTMLCanvasElement,
  name: string,
): ImageSourceNode {
  if (picture instanceof HTMLCanvasElement)
    return context.createVideoImageSource(picture, { name });

  // There a track that was captured from a canvas can't be played.
  if (environment.IOS_MAJOR_VERSION === 16 && "canvas" in picture)
    return context.createVideoImageSource(picture.canvas as HTMLCanvasElement, { name });
  return context.createVideoTrackSource(picture, name);
}

/** Until then a video that begins to play would be drawn as nothing. */
export async function waitForPicture({ image }: ImageSourceNode): Promise<void> {
  if (!(image instanceof HTMLVideoElement)) return;
  if (image.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA) return;

  const firstFrame = new Promise((resolve) => {
    if (isRequestVideoFrameCallbackSupported()) image.requestVideoFrameCallback(resolve);
    else image.addEventListener("loadeddata", resolve, { once: true });
  });
  await Promise.race([firstFrame, delay(MAX_WAIT_FOR_PICTURE_MS)]);
}
