import type { ScopedLogger } from "../../base/reports/logger.ts";
import { getAudioContext, requireAudioContext } from "./audio-context.ts";
import { AudioPipeNode, type SlotCounter } from "./audio-slot.ts";
import { createAudioNode, type AudioSource } from "./audio-source.ts";
import { VolumeMeterNode } from "./volume-meter-slot.ts";

/**
 * Where the chains of all local sound end. Its weight counts their filled slots: with one there is
 * nothing but a bare source, with more there is something to mix.
 */
export class AudioMixDestination implements SlotCounter {
  readonly inputs = new Set<LocalAudioPipeline>();
  private mixWeight = 0;
  private destinationNode: MediaStreamAudioDestinationNode | undefined;

  /** Told whenever the mix begins or ceases to be needed. */
  constructor(private readonly handleMixChange: () => void) {}

  get destination(): MediaStreamAudioDestinationNode {
    this.destinationNode ??= new MediaStreamAudioDestinationNode(requireAudioContext(), {
      channelCount: 1,
    });
    return this.destinationNode;
  }

  get mixTrack(): MediaStreamTrack {
    return this.destination.stream.getAudioTracks()[0];
  }

  get isMixing(): boolean {
    return this.mixWeight > 1;
  }

  addMixWeight(count: number): void {
    const wasMixing = this.isMixing;
    this.mixWeight += count;
    if (this.isMixing !== wasMixing) this.handleMixChange();
  }

  close(): void {
    for (const pipeline of this.inputs) pipeline.remove();
  }
}

/** A source, its volume and where it goes; those who extend it say how they hang together. */
export class AudioPipeline {
  readonly source = new AudioPipeNode("source");
  readonly gain = new AudioPipeNode("gain");
  readonly destination = new AudioPipeNode("destination");

  get volume(): number {
    return this.gain.node instanceof GainNode ? this.gain.node.gain.value : 1;
  }

  get stream(): MediaStream | undefined {
    const { node } = this.destination;
    return node instanceof MediaStreamAudioDestinationNode ? node.stream : undefined;
  }

  get track(): MediaStreamTrack | undefined {
    return this.stream?.getAudioTracks()[0];
  }

  /** Sound that is neither raised nor lowered passes no node, and needs no mix. */
  setVolume(volume: number): void {
    if (volume === 1) {
      this.gain.deleteNode();
      return;
    }
    if (!this.gain.node) this.gain.setNode(requireAudioContext().createGain());
    if (this.gain.node instanceof GainNode) this.gain.node.gain.value = volume;
  }

  replaceSource(source: AudioSource): void {
    const node = createAudioNode(source);
    if (node) this.source.replaceNode(node);
  }
}

/** Where plug-ins work on own sound, in the order in which it passes them. */
const EFFECT_PLACES = ["aec", "denoiser", "voiceChanger"] as const;
export type EffectPlace = (typeof EFFECT_PLACES)[number];

/** From a microphone, a shared screen or music to the mix. */
export class LocalAudioPipeline extends AudioPipeline {
  /** What the echo canceller's second input hears, and the microphone must not send back. */
  readonly mixNode = new AudioPipeNode("mixNode");
  /** Keeps the second input alive while nobody speaks. */
  private readonly silentNode = new AudioPipeNode("silentNode");
  private readonly effects = new Map(
    EFFECT_PLACES.map((place) => [place, new AudioPipeNode(place)]),
  );

  constructor(private readonly mix: AudioMixDestination) {
    super();
    let last: AudioPipeNode = this.source;
    for (const slot of this.effects.values()) last = last.pipeTo(slot);
    last.pipeTo(this.gain).pipeTo(this.destination);
    this.silentNode.pipeTo(this.mixNode).pipeTo(this.effects.get("aec")!, 1);
  }

  get hasEffects(): boolean {
    return [...this.effects.values()].some(({ node }) => node);
  }

  getEffect(place: EffectPlace): AudioNode | undefined {
    return this.effects.get(place)?.node;
  }

  /** Without a node, the sound passes the place by. It leaves from `exit` when there are several nodes. */
  setEffect(place: EffectPlace, node?: AudioNode, exit?: AudioNode): void {
    const slot = this.effects.get(place)!;
    if (slot.node !== node || slot.node2 !== exit) slot.deleteNode();
    if (node) slot.setNode(node, exit);
  }

  /** Without nodes, the echo canceller hears nothing but the microphone. */
  setReferences(nodes?: { mix: AudioNode; silence: AudioNode }): void {
    if (nodes) {
      this.silentNode.setNode(nodes.silence);
      this.mixNode.setNode(nodes.mix);
    } else {
      this.silentNode.deleteNode();
      this.mixNode.deleteNode();
    }
  }

  connect(): void {
    if (this.mix.inputs.has(this) || !getAudioContext()) return;

    this.destination.setNode(this.mix.destination);
    for (const slot of this.countedSlots) slot.setContext(this.mix);
    this.mix.inputs.add(this);
  }

  disconnect(): void {
    if (!this.mix.inputs.has(this)) return;

    this.destination.deleteNode();
    for (const slot of this.countedSlots) slot.removeContext();
    this.mix.inputs.delete(this);
  }

  remove(): void {
    for (const slot of this.countedSlots) slot.deleteNode();
    this.disconnect();
  }

  private get countedSlots(): AudioPipeNode[] {
    return [this.gain, ...this.effects.values(), this.silentNode, this.mixNode, this.source];
  }
}

/** What a player measures and, when its volume is raised, what it plays. */
export class PlayerAudioPipeline extends AudioPipeline {
  readonly volumeMeter: VolumeMeterNode;
  /** Hears the microphone after its plug-ins. */
  readonly volumeMeterAfter3A: VolumeMeterNode;

  constructor(log: ScopedLogger) {
    super();
    this.volumeMeter = new VolumeMeterNode(log);
    this.volumeMeterAfter3A = new VolumeMeterNode(log);
  }

  destroy(): void {
    const { gain, volumeMeter, volumeMeterAfter3A, source, destination } = this;
    for (const slot of [gain, volumeMeter, volumeMeterAfter3A, source, destination])
      slot.deleteNode();
  }
}
