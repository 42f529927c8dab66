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

/** From a microphone, a shared screen or music to the mix. Plug-ins put their nodes into the named slots. */
export class LocalAudioPipeline extends AudioPipeline {
  /** The echo canceller: its second input hears what the microphone must not send back. */
  readonly aec = new AudioPipeNode("aec");
  readonly mixNode = new AudioPipeNode("mixNode");
  /** Keeps the second input alive while nobody speaks. */
  readonly silentNode = new AudioPipeNode("silentNode");
  readonly denoiser = new AudioPipeNode("denoiser");

  constructor(private readonly mix: AudioMixDestination) {
    super();
    this.source.pipeTo(this.aec).pipeTo(this.denoiser).pipeTo(this.gain).pipeTo(this.destination);
    this.silentNode.pipeTo(this.mixNode).pipeTo(this.aec, 1);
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
    const { gain, aec, silentNode, mixNode, denoiser, source } = this;
    return [gain, aec, silentNode, mixNode, denoiser, source];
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
