/*
 * Checks that switching noise suppression captures anew only while the captured source is what is
 * being sent.
 */
import { beforeEach, expect, test, vi } from "vitest";

import type { AudioManager } from "./audio/audio-manager.ts";
import { AudioMixDestination } from "./audio/audio-chains.ts";
import { stubAudioNodes } from "./audio/testing/fake-audio-nodes.ts";
import { LocalAudioTrack } from "./microphone-track.ts";

beforeEach(stubAudioNodes);

function createMicrophone() {
  const mix = new AudioMixDestination(() => {});
  vi.spyOn(mix, "isMixing", "get").mockReturnValue(true);
  const manager = {
    mix,
    changeInput: () => {},
    muteMix: () => {},
    chooseOutputs: () => {},
  } as unknown as AudioManager;
  return new LocalAudioTrack(manager);
}

function createSound(): MediaStreamTrack {
  return Object.assign(new EventTarget(), {
    kind: "audio",
    readyState: "live",
    getSettings: () => ({}),
    getConstraints: () => ({}),
  }) as unknown as MediaStreamTrack;
}

test("leaves a caller's own sound alone when the platform's noise suppression is switched", async () => {
  const microphone = createMicrophone();
  const recapture = vi.spyOn(microphone, "recapture").mockResolvedValue();
  microphone.sourceTrack = createSound();
  microphone.deviceId = "desk";
  // The input now differs from `sourceTrack`, which is how the track recognises a caller's own
  // sound.
  await microphone.setInputMediaStreamTrack(createSound());

  await microphone.enableTrackANS(false);
  expect(recapture).not.toHaveBeenCalled();
  // The wish is kept in the profile although nothing was captured.
  expect(microphone.profile.noiseSuppression).toBe(false);

  // With the source as input again the sound counts as captured, and the switch asks for "desk"
  // with the old source kept until the new one is there.
  await microphone.setInputMediaStreamTrack(microphone.sourceTrack);
  await microphone.enableTrackANS(true);
  expect(recapture).toHaveBeenCalledWith("desk", true);
});
