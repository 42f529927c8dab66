/** The models look at no more than this many pixels in a row. */
const LONGER_SIDE = 256;

/** Makes frames as small as the models need them, which is much quicker than to hand them over as they are. */
export class SmallPicture {
  private readonly canvas = document.createElement("canvas");
  private readonly context = this.canvas.getContext("2d");

  take(frame: HTMLCanvasElement): HTMLCanvasElement {
    const { canvas, context } = this;
    const scale = LONGER_SIDE / Math.max(frame.width, frame.height);
    const [width, height] = [frame.width, frame.height].map((side) => Math.round(side * scale));
    if (canvas.width !== width || canvas.height !== height)
      Object.assign(canvas, { width, height });
    context?.drawImage(frame, 0, 0, width, height);
    return canvas;
  }
}
