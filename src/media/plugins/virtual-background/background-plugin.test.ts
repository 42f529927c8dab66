/*
 * Drives the virtual background plugin against a fake video manager, so no drawing and no model is
 * involved. The fakes record what the plugin asks for and let a case reject a call or raise an
 * inference error. Covered are a failed start, an update that builds on the last background that
 * worked, and an abort with a new start after it; the last case reads a colour.
 */
import { expect, test, vi } from "vitest";

import { kvStatManager } from "../../base/reports/counters.ts";
import { loggerManager } from "../../base/reports/logger.ts";
import type { VirtualBackgroundOptions } from "../../track/graph/effect-contract.ts";
import type { PluginCore } from "../plugin.ts";
import { readColor } from "./background-options.ts";
import { VirtualBackground } from "./background-plugin.ts";

/**
 * Blur adds 0, a failure 256 and the reason for other errors 61,440, which makes 61,696.
 */
const FAILED_BLUR = 256 + 61_440;

function install() {
  const setVirtualBackground = vi.fn(async (_options?: VirtualBackgroundOptions) => {});
  const tools = { abort: (_error: unknown) => {} };
  const videoManager = {
    setVirtualBackground,
    // Keeps the plugin's own handler in `tools`, in place of the one that does nothing. The
    // constructor already gets here before its first await, so a case can call tools.abort as soon
    // as install returns.
    initVirtualBackground: (onAbort: typeof tools.abort) => (tools.abort = onAbort),
  };
  const clearStarted = vi.fn();
  const initVisionTaskRegistry = vi.fn(async () => {});
  const core = {
    room: { videoManager },
    log: loggerManager.createLogger({ id: "test" }),
    initVisionTaskRegistry,
    clearStarted,
  } as unknown as PluginCore;
  const plugin = new VirtualBackground(core);
  return { plugin, tools, setVirtualBackground, initVisionTaskRegistry, clearStarted };
}

test("a start that fails says so, and leaves nothing behind", async () => {
  const addEnum = vi.spyOn(kvStatManager, "addEnum");
  const { plugin, setVirtualBackground } = install();
  setVirtualBackground.mockRejectedValueOnce(new Error("update timeout"));

  await expect(plugin.start()).rejects.toThrow("update timeout");
  // The first call is the blur that rejects; the second comes from stop, which passes no options.
  expect(setVirtualBackground.mock.calls.map(([options]) => options?.type)).toEqual([
    "blur",
    undefined,
  ]);
  expect(addEnum).toHaveBeenCalledWith(expect.objectContaining({ value: FAILED_BLUR }));
});

test("an update keeps what it doesn't name, and a failed one is forgotten", async () => {
  const { plugin, setVirtualBackground } = install();
  await plugin.start({ type: "color", color: "#00ff00" });
  setVirtualBackground.mockRejectedValueOnce(new Error("load image failed"));
  await expect(plugin.update({ type: "image", src: "/nowhere.png" })).rejects.toThrow("load image");
  // The undefined type must not wipe out the colour, and the failed image must not have become the
  // base for this update.
  await plugin.update({ type: undefined, enableFaceCentering: true });

  expect(setVirtualBackground).toHaveBeenLastCalledWith(
    expect.objectContaining({ type: "color", color: [0, 1, 0], enableFaceCentering: true }),
  );
});

test("when persons can't be found any more the effect ends, the caller hears of it and can start again", async () => {
  const { plugin, tools, setVirtualBackground, initVisionTaskRegistry, clearStarted } = install();
  const onAbort = vi.fn();
  await plugin.start({ onAbort });
  const error = new Error("out of memory");
  // The handler runs synchronously up to the callback, so the checks below need no waiting.
  tools.abort(error);

  expect(setVirtualBackground).toHaveBeenLastCalledWith();
  expect(clearStarted).toHaveBeenCalledWith(plugin, "vb");
  expect(onAbort).toHaveBeenCalledExactlyOnceWith(error);
  await plugin.start();
  // An inference error keeps the tools that were loaded, so the second start loads nothing.
  expect(initVisionTaskRegistry).toHaveBeenCalledTimes(1);
});

test("a colour can be a text", () => {
  // Hexadecimal 33 is 51, and 51 / 255 is 0.2.
  expect(readColor("#00ff33")).toEqual([0, 1, 0.2]);
});
