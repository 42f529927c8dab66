/*
 * Runs the rules of both sound plug-ins through the argument check. Each row builds a plug-in on a
 * fake room that only says which sound is captured, then compares the error's extraCode.
 */
import { expect, test } from "vitest";

import { validateArgs, type CheckedClient } from "../client/calls/argument-check.ts";
import { loggerManager } from "../base/reports/logger.ts";
import { AudioProcessor } from "./echo-canceller/echo-plugin.ts";
import { AIDenoiser } from "./noise-suppressor/noise-plugin.ts";
import type { PluginCore } from "./plugin.ts";

const microphone = { hasAudioTrack: true, hasScreenAudioTrack: false };
const screen = { hasAudioTrack: false, hasScreenAudioTrack: true };
const nothing = { hasAudioTrack: false, hasScreenAudioTrack: false };

// Undefined in the last column means that the check passes. Sound of the screen is enough to start
// AudioProcessor, but AIDenoiser answers it with 5106; stop needs neither sound.
test.each([
  [AudioProcessor, "start", {}, screen, undefined],
  [AudioProcessor, "start", {}, nothing, 5106],
  [AudioProcessor, "start", undefined, microphone, 5001],
  [AIDenoiser, "start", {}, microphone, undefined],
  [AIDenoiser, "start", { mode: 1 }, screen, 5106],
  [AIDenoiser, "update", { mode: 2 }, microphone, 5005],
  [AIDenoiser, "update", { farFieldReduceThreshold: 1.5 }, microphone, 5008],
  [AIDenoiser, "stop", undefined, nothing, undefined],
] as const)("%o %s with %o fails with %s", (PluginClass, phase, options, audioManager, code) => {
  const log = loggerManager.createLogger({ id: "room" });
  const plugin = new PluginClass({ room: { audioManager }, log } as PluginCore);
  const client = { _name: "QVMR", _log: log } as CheckedClient;
  // Wrapped in a function, since expect has to make the call itself to catch the error.
  const check = () => validateArgs(client, plugin.getValidateRule(phase), [options], phase);
  if (code) expect(check).toThrow(expect.objectContaining({ extraCode: code }));
  else expect(check).not.toThrow();
});
