import type { Uplink } from "./uplink.ts";
import type { Downlink } from "./downlink.ts";
import type { MediaPacket } from "./rtp-packet.ts";

/** Browsers need some time for a key frame, and each costs as much as many others. */
const KEY_FRAME_PAUSE_MS = 300;

/** What one publisher sends of one kind, whatever carries it, and who gets it. */
export class Source {
  private uplink: Uplink | undefined;
  private readonly downlinks = new Set<Downlink>();
  private isExpected = false;
  private isKeyFrameWanted = false;
  private keyFrameAskedAt = -Infinity;

  constructor(
    readonly isPicture: boolean,
    private readonly handleArrived: () => void,
  ) {}

  /** Those who receive it go on with the new uplink. */
  attach(uplink: Uplink): void {
    this.uplink?.end();
    this.uplink = uplink;
    this.keyFrameAskedAt = -Infinity;
    for (const downlink of this.downlinks) downlink.restart();
  }

  detach(uplink: Uplink): void {
    if (this.uplink === uplink) this.uplink = undefined;
  }

  addDownlink(downlink: Downlink): void {
    this.downlinks.add(downlink);
  }

  removeDownlink(downlink: Downlink): void {
    this.downlinks.delete(downlink);
  }

  end(): void {
    for (const downlink of this.downlinks) downlink.show(undefined);
  }

  expectPacket(): void {
    this.isExpected = true;
  }

  handlePacket(packet: MediaPacket): void {
    if (this.isExpected) {
      this.isExpected = false;
      this.handleArrived();
    }
    if (packet.isStart) this.isKeyFrameWanted = false;
    else if (this.isKeyFrameWanted) this.askForKeyFrame();
    for (const downlink of this.downlinks) downlink.handlePacket(packet);
  }

  /** `timestamp` is that of the publisher. */
  handleSenderReport(ntpSeconds: number, ntpFraction: number, timestamp: number): void {
    for (const downlink of this.downlinks) {
      downlink.sendReport(ntpSeconds, ntpFraction, timestamp);
    }
  }

  findPacket(sequence: number): MediaPacket | undefined {
    return this.uplink?.history.get(sequence);
  }

  /** Remembered when the last one was asked for only now. */
  askForKeyFrame(): void {
    if (!this.isPicture) return;

    this.isKeyFrameWanted = true;
    const now = performance.now();
    if (!this.uplink || now - this.keyFrameAskedAt < KEY_FRAME_PAUSE_MS) return;
    this.keyFrameAskedAt = now;
    this.uplink.askForKeyFrame();
  }
}
