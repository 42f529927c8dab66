/*
 * Ties the name of each built-in plug-in to a function that imports its module and gives back its
 * class. The imports are dynamic, so nothing here fetches a plug-in before its function is called,
 * and the module system hands later calls the same class.
 */
import type { PluginClass } from "./plugin.ts";

/**
 * Rejects when the import fails, for example without a network, so callers have to handle that.
 */
type LoadPlugin = () => Promise<PluginClass>;

/** The plug-ins that every client has, by name. Each is loaded when it is called for the first time. */
export const OWN_PLUGINS: ReadonlyMap<string, LoadPlugin> = new Map<string, LoadPlugin>([
  ["AIDenoiser", async () => (await import("./noise-suppressor/noise-plugin.ts")).AIDenoiser],
  ["AudioMixer", async () => (await import("./music-mixer/music-plugin.ts")).AudioMixer],
  ["AudioProcessor", async () => (await import("./echo-canceller/echo-plugin.ts")).AudioProcessor],
  ["BasicBeauty", async () => (await import("./beauty/beauty-plugin.ts")).BasicBeauty],
  ["Debug", async () => (await import("./debug/debug-plugin.ts")).Debug],
  [
    "QVMRAudioDecoder",
    async () => (await import("./audio-decoder/decoder-plugin.ts")).QVMRAudioDecoder,
  ],
  ["VideoMixer", async () => (await import("./video-mixer/mixer-plugin.ts")).VideoMixer],
  [
    "VirtualBackground",
    async () => (await import("./virtual-background/background-plugin.ts")).VirtualBackground,
  ],
]);
