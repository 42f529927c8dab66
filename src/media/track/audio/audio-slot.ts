import { AudioKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import { loggerManager } from "../../base/reports/logger.ts";
import { beginAudioUse, endAudioUse } from "./audio-context.ts";

/** Counts the filled slots of its chains. */
export interface SlotCounter {
  addMixWeight(count: number): void;
}

/**
 * A place in a chain of sound: it holds one audio node, or none and is passed by. Nodes come and go
 * while sound flows; the slot keeps the nodes before and behind it connected.
 */
export class AudioPipeNode {
  node: AudioNode | undefined;
  /** Where the sound leaves when it doesn't leave from `node`. */
  node2: AudioNode | undefined;

  private readonly previous = new Set<AudioPipeNode>();
  /** With the input that this slot feeds there. */
  private readonly next = new Map<AudioPipeNode, number>();
  private readonly connectedNodes = new Set<AudioNode>();
  private counter: SlotCounter | undefined;
  private channels = 1;

  constructor(readonly name = "") {}

  get channelCount(): number {
    return this.channels;
  }

  set channelCount(count: number) {
    this.channels = count;
    this.applyChannelCount();
    for (const slot of this.next.keys()) slot.channelCount = count;
  }

  /** Answers the other slot, so that a chain reads as one. */
  pipeTo(slot: AudioPipeNode, input = 0): AudioPipeNode {
    this.next.set(slot, input);
    slot.previous.add(this);
    return slot;
  }

  /** Fills an empty slot. */
  setNode(node: AudioNode, node2?: AudioNode): void {
    if (this.node) return;

    this.counter?.addMixWeight(1);
    this.node = node;
    this.node2 = node2;
    this.rewire(() => this.connect(), AudioKVKey.SLOT_FILLED);
  }

  /** Fills the slot, whatever it holds. */
  replaceNode(node: AudioNode): void {
    if (node === this.node) return;

    if (this.node) this.disconnect();
    else this.counter?.addMixWeight(1);
    this.node = node;
    this.rewire(() => this.connect());
  }

  deleteNode(): void {
    if (!this.node) return;

    this.rewire(() => {
      this.disconnect();
      this.node = undefined;
      this.node2 = undefined;
      endAudioUse(this);
      this.counter?.addMixWeight(-1);
      this.reconnectPrevious();
    }, AudioKVKey.SLOT_EMPTIED);
  }

  setContext(counter: SlotCounter): void {
    this.counter = counter;
    if (this.node) counter.addMixWeight(1);
  }

  removeContext(): void {
    if (this.node) this.counter?.addMixWeight(-1);
    this.counter = undefined;
  }

  /** Whatever can't be connected, the other sound goes on. */
  private rewire(change: () => void, key?: number): void {
    try {
      change();
      kvStatManager.addSuccessEvent({ key });
    } catch (error) {
      loggerManager.error(`audio slot ${this.name} cannot be connected`, error);
      kvStatManager.addFailedEvent({ key, error });
    }
  }

  private connect(): void {
    beginAudioUse(this);
    this.applyChannelCount();
    this.reconnectPrevious();
    this.reconnect();
  }

  private get outputNode(): AudioNode | undefined {
    return this.node2 ?? this.node;
  }

  private disconnect(): void {
    for (const node of this.connectedNodes) this.outputNode?.disconnect(node);
    this.connectedNodes.clear();
  }

  private reconnect(): void {
    this.disconnect();
    this.connectTo(this);
  }

  private reconnectPrevious(): void {
    for (const slot of this.previous) {
      if (slot.node) slot.reconnect();
      else slot.reconnectPrevious();
    }
  }

  /**
   * Connects this slot with what follows another one. Only the main input of an empty slot is passed
   * by: what an echo canceller listens to must never reach the voice that is published.
   */
  private connectTo(slot: AudioPipeNode): void {
    for (const [next, input] of slot.next) {
      if (next.node) {
        this.outputNode?.connect(next.node, 0, input);
        this.connectedNodes.add(next.node);
      } else if (input === 0) {
        this.connectTo(next);
      }
    }
  }

  private applyChannelCount(): void {
    for (const node of [this.node, this.node2]) {
      if (!node || node instanceof ScriptProcessorNode) continue;

      node.channelCountMode = "explicit";
      node.channelCount = this.channels;
    }
  }
}
