import { beforeEach, expect, test, vi } from "vitest";

import { AudioMixDestination, LocalAudioPipeline } from "./audio-chains.ts";
import { createFakeNode, getConnections, stubAudioNodes } from "./testing/fake-audio-nodes.ts";

beforeEach(stubAudioNodes);

test("passes by empty places, and connects a node that comes or goes while sound flows", () => {
  const { source, aec, denoiser, destination } = createPipeline();
  const nodes = { source: createFakeNode("microphone"), denoiser: createFakeNode("denoiser") };
  destination.setNode(createFakeNode("mix"));
  source.setNode(nodes.source);
  expect(getConnections(nodes.source)).toEqual(["mix 0"]);

  denoiser.setNode(nodes.denoiser);
  aec.setNode(createFakeNode("canceller"));
  expect(getConnections(nodes.source)).toEqual(["canceller 0"]);

  aec.deleteNode();
  expect(getConnections(nodes.source)).toEqual(["denoiser 0"]);
  expect(getConnections(nodes.denoiser)).toEqual(["mix 0"]);
});

test("never lets what only the echo canceller may hear into the voice", () => {
  const { source, aec, mixNode, destination } = createPipeline();
  const references = createFakeNode("references");
  source.setNode(createFakeNode("microphone"));
  destination.setNode(createFakeNode("mix"));

  mixNode.setNode(references);
  expect(getConnections(references)).toEqual([]);
  aec.setNode(createFakeNode("canceller"));
  expect(getConnections(references)).toEqual(["canceller 1"]);
  aec.deleteNode();
  expect(getConnections(references)).toEqual([]);
});

test("mixes only when there is more than one bare source", () => {
  const handleMixChange = vi.fn<() => void>();
  const mix = new AudioMixDestination(handleMixChange);
  const { source, denoiser, aec } = new LocalAudioPipeline(mix);
  for (const slot of [source, denoiser, aec]) slot.setContext(mix);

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
