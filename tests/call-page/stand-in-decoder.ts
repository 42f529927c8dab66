/*
 * Offers the browser's `VideoDecoder` through the event interface of a plug-in decoder. Chunks go
 * in through `decode`; what comes out runs through `show`, which passes the frame on whole or, in
 * `yuvMode`, as separate planes. Listeners have to be set with `on` beforehand, since `tell` drops
 * news that nobody listens for.
 */
import type {
  DecodedPicture,
  EncodedPicture,
  PluginVideoDecoder,
  WasmOption,
} from "../../src/media/track/decoding/video-decoder.ts";

type Listener = (news: never) => void;

/** The browser's own decoder in the place of one that a plug-in brings. */
export class StandInDecoder implements PluginVideoDecoder {
  private readonly listeners = new Map<string, Listener>();
  private readonly decoder = new VideoDecoder({
    output: (picture) => void this.show(picture),
    error: (error) => this.tell("error", error),
  });
  private width = 0;

  constructor(private readonly option?: WasmOption) {}

  get state(): string {
    return this.decoder.state;
  }

  on(event: string, listener: Listener): void {
    // One listener per event: a second one for the same name replaces the first.
    this.listeners.set(event, listener);
  }

  async initialize(): Promise<void> {}

  configure(config: VideoDecoderConfig): void {
    this.decoder.configure(config);
  }

  decode(picture: EncodedPicture): void {
    this.decoder.decode(new EncodedVideoChunk(picture as EncodedVideoChunkInit));
  }

  close(): void {
    this.decoder.close();
  }

  private async show(picture: VideoFrame): Promise<void> {
    this.tell("videoFrame", this.option?.yuvMode ? await this.takeApart(picture) : picture);
  }

  private async takeApart(picture: VideoFrame): Promise<DecodedPicture> {
    const { codedWidth: width, codedHeight: height, timestamp } = picture;
    // `width` starts at 0, so the first picture announces its size before its planes arrive.
    if (width !== this.width) this.tell("videoCodecInfo", { width, height });
    this.width = width;

    const rect = { x: 0, y: 0, width, height };
    const pixels = new Uint8Array(picture.allocationSize({ rect }));
    const [y, u, v] = await picture.copyTo(pixels, { rect });
    picture.close();
    // For 640 x 480, Y takes 307200 bytes, U and V 76800 each, all views of one buffer.
    const size = width * height;
    const take = ({ offset }: PlaneLayout, length: number) =>
      pixels.subarray(offset, offset + length);
    return { y: take(y, size), u: take(u, size / 4), v: take(v, size / 4), timestamp };
  }

  private tell(event: string, news: unknown): void {
    this.listeners.get(event)?.(news as never);
  }
}
