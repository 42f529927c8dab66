import type { MediaPacket } from "./rtp-packet.ts";

/** A power of two. */
const CAPACITY = 512;

/** The last packets of a source: what has arrived already, and what can be sent again. */
export class PacketHistory {
  private readonly packets: (MediaPacket | undefined)[] = Array.from({ length: CAPACITY });
  private newest = 0;

  /** What is older than the whole history counts as known. */
  isNew(sequence: number): boolean {
    return sequence > this.newest - CAPACITY && !this.get(sequence);
  }

  add(packet: MediaPacket): void {
    this.packets[packet.sequence % CAPACITY] = packet;
    this.newest = Math.max(this.newest, packet.sequence);
  }

  get(sequence: number): MediaPacket | undefined {
    const packet = this.packets[sequence % CAPACITY];
    return packet?.sequence === sequence ? packet : undefined;
  }
}
