/** The models look at no more than this many pixels in a row. */
const LONGER_SIDE = 256;

/** Makes frames as small as the models need them, which is much quicker than to hand them over as they are. */
export class SmallPicture {
  private readonly canvas = document.createElement("canvas");
  private readonly context = this.canvas.getContext("2d");

  /** Nothing before the video's first frame. */
  take(video: HTMLVideoElement): HTMLCanvasElement | undefined {
    const { canvas, context } = this;
    const { videoWidth, videoHeight } = video;
    if (!context || video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return undefined;

    const scale = LONGER_SIDE / Math.max(videoWidth, videoHeight);
    const [width, height] = [videoWidth, videoHeight].map((side) => Math.round(side * scale));
    if (canvas.width !== width || canvas.height !== height)
      Object.assign(canvas, { width, height });
    context.drawImage(video, 0, 0, width, height);
    return canvas;
  }
}
