/*
 * Drives AudioMixer with a stubbed Audio whose play is refused, to check the resume function that
 * goes out with the event.
 */
import { expect, test, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import { AudioMixDestination } from "../../track/audio/audio-chains.ts";
import type { PluginCore } from "../plugin.ts";
import { AudioMixer } from "./music-plugin.ts";

loggerManager.setLogLevel(5);

test("music that waits for the user's touch plays then, unless it was stopped meanwhile", async () => {
  // The error's name is what leads the plug-in to wait for a touch; another name could make start
  // itself fail.
  const play = vi.fn().mockRejectedValue(new DOMException("", "NotAllowedError"));
  vi.stubGlobal("AudioNode", class {});
  vi.stubGlobal(
    "Audio",
    class {
      play = play;
      pause(): void {}
    },
  );
  const emit = vi.fn<(event: string, failure: { resume: () => Promise<void> }) => void>();
  const audioManager = { mix: new AudioMixDestination(vi.fn()), updateAudioReference: vi.fn() };
  const mixer = new AudioMixer({
    room: { enableAutoPlayDialog: false, audioManager },
    log: loggerManager.createLogger({ id: "room" }),
    qvmr: { emit },
    validateSourceNode: vi.fn(),
  } as unknown as PluginCore);
  await mixer.start({ id: "song", url: "song.mp3" });
  const [, { resume }] = emit.mock.lastCall!;
  // This takes away the refusal as well as the recorded calls, so play succeeds from here on.
  play.mockReset();

  await resume();
  expect(play).toHaveBeenCalled();
  play.mockReset();
  mixer.stop({ id: "song" });
  // stop took the song out of mixedMusic, where resume looks before it plays.
  await resume();
  expect(play).not.toHaveBeenCalled();
});
