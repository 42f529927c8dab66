import type { PluginClass } from "../base/contracts.ts";

type LoadPlugin = () => Promise<PluginClass>;

/** The plug-ins that every client has, by name. Each is loaded when it is called for the first time. */
export const OWN_PLUGINS: ReadonlyMap<string, LoadPlugin> = new Map<string, LoadPlugin>([
  ["AudioMixer", async () => (await import("./music-mixer/music-plugin.ts")).AudioMixer],
  ["Debug", async () => (await import("./debug/debug-plugin.ts")).Debug],
  [
    "QVMRAudioDecoder",
    async () => (await import("./audio-decoder/decoder-plugin.ts")).QVMRAudioDecoder,
  ],
]);
