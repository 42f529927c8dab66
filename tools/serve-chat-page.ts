import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";

import vue from "@vitejs/plugin-vue";
import { build, preview, type InlineConfig } from "vite";

/** Builds the chat screen's page of its own, with a scripted client behind it, and serves it until it is closed. */
export async function serveChatPage(): Promise<{ address: string; close(): Promise<void> }> {
  const outDir = await mkdtemp(join(tmpdir(), "chat-page-"));
  const root = resolve("src/QEPKit/testing");
  const config: InlineConfig = {
    configFile: false,
    root,
    publicDir: resolve("src/app/public"),
    plugins: [vue()],
    // Whatever the caller's process runs as, the page is the one that people get.
    define: { "process.env.NODE_ENV": '"production"' },
    logLevel: "error",
    build: { outDir, emptyOutDir: true, rolldownOptions: { input: join(root, "chat.html") } },
    preview: { host: "127.0.0.1", port: 0 },
  };
  await build(config);
  const server = await preview(config);
  const { port } = server.httpServer.address() as { port: number };
  return {
    address: `http://127.0.0.1:${port}/chat.html`,
    async close() {
      await server.close();
      await rm(outDir, { recursive: true });
    },
  };
}
