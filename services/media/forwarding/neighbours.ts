import type { MessagePort } from "node:worker_threads";
import { PacketHistory } from "./packet-history.ts";
import type { MediaPacket } from "./rtp-packet.ts";
import type { Carrier, Source } from "./source.ts";
import { unattended } from "../../unattended.ts";

/** What the threads say to each other. */
type Word =
  /** Somebody here is shown the source, whoever has it. */
  | { readonly type: "wanted" | "unwanted"; readonly source: number }
  /** The source's packets come from here from now on, under numbers of their own. */
  | { readonly type: "begun"; readonly source: number }
  | { readonly type: "packet"; readonly source: number; readonly packet: MediaPacket }
  | { readonly type: "report"; readonly source: number; readonly times: readonly number[] }
  | { readonly type: "key-frame"; readonly source: number }
  /** What the lines of those here carry who want the source, in kilobits a second; nothing when nobody does. */
  | { readonly type: "share"; readonly source: number; readonly kilobits: number | undefined }
  /** What the source takes, for those whose lines may not carry it. */
  | { readonly type: "rate"; readonly source: number; readonly kilobits: number };

/** The other threads that forward: a source's packets go once to each that has somebody who is shown it. */
export class Neighbours {
  private readonly neighbours = new Set<Neighbour>();
  private readonly wanted = new Set<number>();
  /** Which threads want a source. */
  private readonly listeners = new Map<number, Set<Neighbour>>();
  private readonly relays = new Map<number, Relay>();
  /** What lines carry of a source: here, as the others know it, and there. */
  private readonly toldShares = new Map<number, number>();
  private readonly shares = new Map<number, Map<Neighbour, number>>();
  /** What a source takes: of those here, as the others know it, and of those there. */
  private readonly toldRates = new Map<number, number>();
  private readonly rates = new Map<number, number>();

  constructor(private readonly findSource: (id: number) => Source | undefined) {}

  add(port: MessagePort): void {
    const neighbour = new Neighbour(port);
    this.neighbours.add(neighbour);
    port.on(
      "message",
      unattended((word: Word) => this.handleWord(word, neighbour)),
    );
    port.on("close", () => this.remove(neighbour));
    for (const source of this.wanted) neighbour.tell({ type: "wanted", source });
    for (const [source, kilobits] of this.toldShares) {
      neighbour.tell({ type: "share", source, kilobits });
    }
  }

  want(source: number): void {
    this.wanted.add(source);
    for (const neighbour of this.neighbours) neighbour.tell({ type: "wanted", source });
  }

  forget(source: number): void {
    this.wanted.delete(source);
    this.relays.delete(source);
    for (const neighbour of this.neighbours) neighbour.tell({ type: "unwanted", source });
  }

  /** A publisher's connection in this thread carries the source now. */
  begin(source: number): void {
    this.relays.delete(source);
    this.tellListeners({ type: "begun", source });
  }

  handOn(source: number, packet: MediaPacket): void {
    if (this.listeners.has(source)) this.tellListeners({ type: "packet", source, packet });
  }

  report(source: number, ...times: number[]): void {
    this.tellListeners({ type: "report", source, times });
  }

  tellShare(source: number, kilobits: number | undefined): void {
    if (this.toldShares.get(source) === kilobits) return;
    if (kilobits === undefined) this.toldShares.delete(source);
    else this.toldShares.set(source, kilobits);
    for (const neighbour of this.neighbours) neighbour.tell({ type: "share", source, kilobits });
  }

  sharesOf(source: number): readonly number[] {
    return [...(this.shares.get(source)?.values() ?? [])];
  }

  tellRate(source: number, kilobits: number): void {
    if (this.toldRates.get(source) === kilobits) return;
    this.toldRates.set(source, kilobits);
    for (const neighbour of this.neighbours) neighbour.tell({ type: "rate", source, kilobits });
  }

  /** Undefined as long as nobody there had a reason to tell it. */
  rateOf(source: number): number | undefined {
    return this.rates.get(source);
  }

  /** Nobody publishes it any more. */
  removeSource(source: number): void {
    for (const known of [this.toldShares, this.shares, this.toldRates, this.rates]) {
      known.delete(source);
    }
  }

  close(): void {
    for (const neighbour of this.neighbours) neighbour.port.close();
  }

  private tellListeners(word: Word): void {
    for (const neighbour of this.listeners.get(word.source) ?? []) neighbour.tell(word);
  }

  private handleWord(word: Word, neighbour: Neighbour): void {
    const source = this.findSource(word.source);
    const relay = this.relays.get(word.source);
    switch (word.type) {
      case "wanted":
        this.addListener(word.source, neighbour);
        if (source?.isCarriedHere) neighbour.tell({ type: "begun", source: word.source });
        return;
      case "unwanted":
        this.removeListener(word.source, neighbour);
        return;
      case "begun":
        if (source && this.wanted.has(word.source)) this.receive(word.source, source, neighbour);
        return;
      case "key-frame":
        source?.askForKeyFrame();
        return;
      case "share":
        this.setShare(word.source, neighbour, word.kilobits);
        return;
      case "rate":
        this.rates.set(word.source, word.kilobits);
        return;
      case "packet":
        if (relay?.neighbour === neighbour) relay.handlePacket(word.packet);
        return;
      case "report": {
        const [ntpSeconds, ntpFraction, timestamp] = word.times;
        if (relay?.neighbour === neighbour) {
          source?.handleSenderReport(ntpSeconds, ntpFraction, timestamp);
        }
      }
    }
  }

  private receive(id: number, source: Source, neighbour: Neighbour): void {
    const relay = new Relay(id, source, neighbour);
    source.attach(relay);
    this.relays.set(id, relay);
  }

  private setShare(source: number, neighbour: Neighbour, kilobits: number | undefined): void {
    const shares = this.shares.get(source) ?? new Map<Neighbour, number>();
    if (kilobits === undefined) shares.delete(neighbour);
    else shares.set(neighbour, kilobits);
    if (shares.size > 0) this.shares.set(source, shares);
    else this.shares.delete(source);
  }

  private addListener(source: number, neighbour: Neighbour): void {
    const listeners = this.listeners.get(source) ?? new Set();
    this.listeners.set(source, listeners.add(neighbour));
  }

  private removeListener(source: number, neighbour: Neighbour): void {
    const listeners = this.listeners.get(source);
    listeners?.delete(neighbour);
    if (listeners?.size === 0) this.listeners.delete(source);
  }

  /** The other thread has ended. */
  private remove(neighbour: Neighbour): void {
    this.neighbours.delete(neighbour);
    for (const source of [...this.listeners.keys()]) this.removeListener(source, neighbour);
    for (const source of [...this.shares.keys()]) this.setShare(source, neighbour, undefined);
  }
}

/** Another thread. */
class Neighbour {
  constructor(readonly port: MessagePort) {}

  /** At once: packets that waited for each other would all come late. */
  tell(word: Word): void {
    this.port.postMessage(word);
  }
}

/** A source that another thread receives. */
class Relay implements Carrier {
  readonly isHere = false;
  readonly history = new PacketHistory();

  constructor(
    private readonly id: number,
    private readonly source: Source,
    readonly neighbour: Neighbour,
  ) {}

  handlePacket(packet: MediaPacket): void {
    const { buffer, byteOffset, length } = packet.payload;
    const payload = Buffer.from(buffer, byteOffset, length);
    const received = { ...packet, payload };
    this.history.add(received);
    this.source.handlePacket(received);
  }

  askForKeyFrame(): void {
    this.neighbour.tell({ type: "key-frame", source: this.id });
  }

  end(): void {}
}
