import type { Downlink } from "./downlink.ts";
import { limitPicture } from "./line-shares.ts";
import type { Neighbours } from "./neighbours.ts";
import type { PacketHistory } from "./packet-history.ts";
import { Rate } from "./rate.ts";
import type { MediaPacket } from "./rtp-packet.ts";
import { Voice } from "./voices.ts";

/** Browsers need some time for a key frame, and each costs as much as many others. */
const KEY_FRAME_PAUSE_MS = 300;

/** A new limit differs by more than this part, or it isn't worth telling. */
const LEAST_CHANGE = 0.05;

/** What brings the packets of a source: its publisher's connection, or another thread that has it. */
export interface Carrier {
  readonly isHere: boolean;
  readonly history: PacketHistory;
  askForKeyFrame(): void;
  /** Something else carries the source now. */
  end(): void;
}

/** What one publisher sends of one kind, whatever carries it, and who gets it. */
export class Source {
  /** Whoever speaks, when it is sound. */
  readonly voice = new Voice();
  private carrier: Carrier | undefined;
  /** Who gets it. */
  private readonly downlinks = new Set<Downlink>();
  /** What the lines of those carry who want it, in kilobits a second, be it shown to them or not. */
  private readonly shares = new Map<Downlink, number>();
  private readonly rate = new Rate();
  /** In kilobits a second, as its publisher knows it; Infinity without one. */
  private limit = Infinity;
  private isLimitTold = false;
  private isExpected = false;
  private isKeyFrameWanted = false;
  private keyFrameAskedAt = -Infinity;

  constructor(
    private readonly id: number,
    readonly isPicture: boolean,
    private readonly neighbours: Neighbours,
    private readonly handleArrived: () => void,
    private readonly handleLimit: (kilobits: number) => void,
  ) {}

  get isCarriedHere(): boolean {
    return this.carrier?.isHere === true;
  }

  /** Kilobits a second that it takes once its publisher keeps to the limit. */
  rateAt(now: number): number {
    const rate = this.isCarriedHere ? undefined : this.neighbours.rateOf(this.id);
    return rate ?? Math.min(this.limit, this.rate.read(now));
  }

  /** Those who receive it go on with the new carrier. */
  attach(carrier: Carrier): void {
    this.carrier?.end();
    this.carrier = carrier;
    this.keyFrameAskedAt = -Infinity;
    this.isLimitTold = false;
    for (const downlink of this.downlinks) downlink.restart();
    if (carrier.isHere) this.neighbours.begin(this.id);
  }

  detach(carrier: Carrier): void {
    if (this.carrier === carrier) this.carrier = undefined;
  }

  addDownlink(downlink: Downlink): void {
    if (this.downlinks.size === 0) this.neighbours.want(this.id);
    this.downlinks.add(downlink);
  }

  removeDownlink(downlink: Downlink): void {
    if (this.downlinks.delete(downlink) && this.downlinks.size === 0) {
      this.neighbours.forget(this.id);
    }
  }

  end(): void {
    for (const downlink of this.shares.keys()) downlink.show(undefined);
  }

  setShare(downlink: Downlink, kilobits: number): void {
    this.shares.set(downlink, kilobits);
  }

  removeShare(downlink: Downlink): void {
    this.shares.delete(downlink);
  }

  /** Several times a second: lets the publisher know what the lines carry, wherever they and it are. */
  tellLimit(now: number): void {
    const shares = [...this.shares.values()];
    if (!this.isCarriedHere) {
      this.neighbours.tellShare(this.id, shares.length > 0 ? limitPicture(shares) : undefined);
      return;
    }
    const sharesElsewhere = this.neighbours.sharesOf(this.id);
    const limit = limitPicture([...shares, ...sharesElsewhere]);
    const isSimilar =
      limit === this.limit || Math.abs(limit - this.limit) < this.limit * LEAST_CHANGE;
    if (!isSimilar || !this.isLimitTold) {
      this.isLimitTold = true;
      this.limit = limit;
      this.handleLimit(limit);
    }
    if (sharesElsewhere.some(Number.isFinite)) this.neighbours.tellRate(this.id, this.rateAt(now));
  }

  expectPacket(): void {
    this.isExpected = true;
  }

  handlePacket(packet: MediaPacket): void {
    if (this.isExpected && this.isCarriedHere) {
      this.isExpected = false;
      this.handleArrived();
    }
    if (packet.isStart) this.isKeyFrameWanted = false;
    else if (this.isKeyFrameWanted) this.askForKeyFrame();
    if (this.isCarriedHere) this.neighbours.handOn(this.id, packet);
    this.rate.add(packet.payload.length);
    if (!this.isPicture) this.voice.handlePacket(packet, performance.now());
    for (const downlink of this.downlinks) downlink.handlePacket(packet);
  }

  /** `timestamp` is that of the publisher. */
  handleSenderReport(ntpSeconds: number, ntpFraction: number, timestamp: number): void {
    if (this.isCarriedHere) this.neighbours.report(this.id, ntpSeconds, ntpFraction, timestamp);
    for (const downlink of this.downlinks) {
      downlink.sendReport(ntpSeconds, ntpFraction, timestamp);
    }
  }

  findPacket(sequence: number): MediaPacket | undefined {
    return this.carrier?.history.get(sequence);
  }

  /** Remembered when the last one was asked for only now. */
  askForKeyFrame(): void {
    if (!this.isPicture) return;

    this.isKeyFrameWanted = true;
    const now = performance.now();
    if (!this.carrier || now - this.keyFrameAskedAt < KEY_FRAME_PAUSE_MS) return;
    this.keyFrameAskedAt = now;
    this.carrier.askForKeyFrame();
  }
}
