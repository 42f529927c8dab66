import { TrackDestinationNode } from "./track-destination.ts";

/** For inputs that draw on the WebGL canvas themselves: only takes the picture over to the copy, if there is one. */
export class CanvasCopyDestinationNode extends TrackDestinationNode {
  override render(sequence: number): boolean {
    const isProduced = this.input?.requestFrame(sequence) ?? false;
    this.copyCanvas();
    return isProduced;
  }

  private copyCanvas(): void {
    const { _canvas2d: copy, webglCanvas } = this.context.webgl ?? {};
    if (!copy || !webglCanvas) return;

    const { width, height } = copy;
    const context = copy.getContext("2d");
    context?.clearRect(0, 0, width, height);
    context?.drawImage(webglCanvas, 0, 0, width, height);
  }
}
