/*
 * Counts downloads to show when loadSoundModule shares a load, forgets it or keeps it.
 */
import { expect, test, vi } from "vitest";

import type { PluginCore } from "./plugin.ts";
import { loadSoundModule } from "./sound-worklet.ts";

vi.mock(import("../track/audio/audio-context.ts"), () => ({
  loadAudioWorkletModule: async () => {},
  requireAudioContext: () => ({}) as AudioContext,
}));

test("asks again for a processor that didn't come, and only once for one that did", async () => {
  const download = vi.fn<() => Promise<void>>(async () => {});
  download.mockRejectedValueOnce(new Error("offline"));
  const core = { fileDownloader: { download } } as unknown as PluginCore;
  const load = () => loadSoundModule(core, "/assets", "echo");
  // Both calls share one running load, so the failure costs a single download.
  await expect(Promise.all([load(), load()])).rejects.toThrow("offline");
  await load();
  await load();
  // One download failed and one succeeded; the last load found the module known.
  expect(download).toHaveBeenCalledTimes(2);
});
