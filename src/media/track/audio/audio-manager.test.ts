/*
 * Checks which audio nodes end up connected when an `AudioManager` gets tracks, plug-in nodes and
 * remote voices in different orders. The manager keeps references and microphone effects itself
 * and hands them to a track once it can use them, so the tests add some before that moment and
 * some after.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import type { Room } from "../../room/room.ts";
import { LocalAudioTrack } from "../microphone-track.ts";
import { AudioManager } from "./audio-manager.ts";
import {
  createFakeGain,
  createFakeNode,
  getConnections,
  stubAudioNodes,
} from "./testing/fake-audio-nodes.ts";

vi.mock(import("./audio-context.ts"), async (importOriginal) => ({
  ...(await importOriginal()),
  // The screen's track takes a gain of its own from this context to collect its references; the
  // microphone would use the `mixNode` passed in.
  requireAudioContext: () => ({ createGain: createFakeGain }) as unknown as AudioContext,
}));

beforeEach(stubAudioNodes);

test("lets remote voices reach only what takes them out again, also those that come later", async () => {
  const manager = createManager();
  const microphone = new LocalAudioTrack(manager);
  const screen = Object.assign(new LocalAudioTrack(manager), { isScreen: true });
  await manager.changeInput(microphone);
  await manager.changeInput(screen);
  const [anna, ben] = [createFakeNode("anna"), createFakeNode("ben")];

  // No track has an `aec` effect yet, so the manager only remembers this voice.
  manager.updateAudioReference({ type: "add", audioReference: anna, refId: "ra-anna" });
  expect(getConnections(anna)).toEqual([]);

  // Must come before `addAudioProcessor`, which reads the flag while it sets up the screen's track
  // and skips the track without it.
  manager.isScreenAudioNeedAudioProcess = true;
  const canceller = createFakeNode("canceller");
  manager.addAudioProcessor(createFakeGain(), createFakeNode("silence"), undefined, canceller);
  manager.updateAudioReference({ type: "add", audioReference: ben, refId: "ra-ben" });
  manager.updateAudioReference({ type: "updateVolume", refId: "ra-ben", volume: 50 });
  expect(microphone.pipeline.getEffect("aec")).toBeUndefined();
  expect(screen.pipeline.getEffect("aec")).toBe(canceller);
  expect([getConnections(anna), getConnections(ben)]).toEqual([["gain 0"], ["gain 0"]]);

  manager.removeAudioProcessor(undefined, canceller);
  expect([getConnections(anna), getConnections(ben)]).toEqual([[], []]);
});

test("a voice changer works on every microphone, from its first node to its last", async () => {
  const manager = createManager();
  const [voice, entry, exit] = ["voice", "entry", "exit"].map(createFakeNode);
  // There is no microphone yet: the pair waits in the manager until `changeInput` puts it on the
  // track.
  manager.addVoiceChanger(entry, exit);
  const microphone = new LocalAudioTrack(manager);
  await manager.changeInput(microphone);
  microphone.pipeline.source.setNode(voice);
  microphone.pipeline.destination.setNode(createFakeNode("mix"));
  expect([voice, exit].map(getConnections)).toEqual([["entry 0"], ["mix 0"]]);

  manager.removeVoiceChanger();
  expect(getConnections(voice)).toEqual(["mix 0"]);
});

function createManager(): AudioManager {
  return new AudioManager({ getLogger: () => loggerManager.createLogger({ id: "room" }) } as Room);
}
