/*
 * Fills and empties slots and compares what the fake nodes are then connected to, written as the
 * target's name and its input. A slot catches and logs what fails while it connects, so a broken
 * chain throws nothing and shows in these connections. The last test leaves its slots unchained
 * and follows just the weight they report to the mix.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { AudioMixDestination, LocalAudioPipeline } from "./audio-chains.ts";
import { AudioPipeNode } from "./audio-slot.ts";
import { createFakeNode, getConnections, stubAudioNodes } from "./testing/fake-audio-nodes.ts";

beforeEach(stubAudioNodes);

test("passes by empty places, and connects a node that comes or goes while sound flows", () => {
  const pipeline = createPipeline();
  const { source, destination } = pipeline;
  const nodes = { source: createFakeNode("microphone"), denoiser: createFakeNode("denoiser") };
  destination.setNode(createFakeNode("mix"));
  source.setNode(nodes.source);
  expect(getConnections(nodes.source)).toEqual(["mix 0"]);

  pipeline.setEffect("denoiser", nodes.denoiser);
  // In the chain this place comes before the denoiser, so the source now feeds the canceller
  // alone.
  pipeline.setEffect("aec", createFakeNode("canceller"));
  expect(getConnections(nodes.source)).toEqual(["canceller 0"]);

  pipeline.setEffect("aec");
  expect(getConnections(nodes.source)).toEqual(["denoiser 0"]);
  expect(getConnections(nodes.denoiser)).toEqual(["mix 0"]);
});

test("never lets what only the echo canceller may hear into the voice", () => {
  const pipeline = createPipeline();
  const { source, mixNode, destination } = pipeline;
  const references = createFakeNode("references");
  source.setNode(createFakeNode("microphone"));
  destination.setNode(createFakeNode("mix"));

  // This slot leads to input 1 of the `aec` place. An empty place is passed by on input 0 only, so
  // the references stop here until a canceller fills it.
  mixNode.setNode(references);
  expect(getConnections(references)).toEqual([]);
  pipeline.setEffect("aec", createFakeNode("canceller"));
  expect(getConnections(references)).toEqual(["canceller 1"]);
  pipeline.setEffect("aec");
  expect(getConnections(references)).toEqual([]);
});

test("mixes only when there is more than one bare source", () => {
  const handleMixChange = vi.fn<() => void>();
  const mix = new AudioMixDestination(handleMixChange);
  const [source, denoiser, aec] = ["source", "denoiser", "aec"].map((name) => {
    const slot = new AudioPipeNode(name);
    slot.setContext(mix);
    return slot;
  });

  // The weight climbs 1, 2, 3 and falls back to 2, 1; the callback runs only between 1 and 2, once
  // each way.
  source.setNode(createFakeNode("microphone"));
  expect(handleMixChange).not.toHaveBeenCalled();
  denoiser.setNode(createFakeNode("denoiser"));
  aec.setNode(createFakeNode("canceller"));
  expect(handleMixChange).toHaveBeenCalledTimes(1);
  aec.deleteNode();
  denoiser.deleteNode();
  expect(handleMixChange).toHaveBeenCalledTimes(2);
  expect(mix.isMixing).toBe(false);
});

function createPipeline(): LocalAudioPipeline {
  return new LocalAudioPipeline(new AudioMixDestination(() => {}));
}
