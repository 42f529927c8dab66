import { vi } from "vitest";

/** Remembers where it leads. */
class FakeAudioNode {
  readonly targets = new Map<FakeAudioNode, number>();
  readonly gain = { value: 1 };

  constructor(readonly name: string) {}

  connect(target: FakeAudioNode, _output: number, input: number): void {
    this.targets.set(target, input);
  }

  disconnect(target: FakeAudioNode): void {
    if (!this.targets.delete(target)) throw new Error(`${this.name} isn't connected`);
  }
}

class FakeGainNode extends FakeAudioNode {}

/** The classes that browsers have for nodes. */
export function stubAudioNodes(): void {
  vi.stubGlobal("AudioNode", FakeAudioNode);
  vi.stubGlobal("GainNode", FakeGainNode);
  vi.stubGlobal("ScriptProcessorNode", class {});
}

export function createFakeNode(name: string): AudioNode {
  return new FakeAudioNode(name) as unknown as AudioNode;
}

export function createFakeGain(): GainNode {
  return new FakeGainNode("gain") as unknown as GainNode;
}

/** Such as "mix 0": the nodes that this one feeds, with their inputs. */
export function getConnections(node: AudioNode): string[] {
  const { targets } = node as unknown as FakeAudioNode;
  return [...targets].map(([{ name }, input]) => `${name} ${input}`);
}
