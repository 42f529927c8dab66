import { fileURLToPath } from "node:url";
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { build, type Rolldown } from "vite";

/** A page that chats and has friends, and nothing else. */
const PAGE = fileURLToPath(new URL("page.js", import.meta.url));
const PAGE_CODE = 'export { Conversation, create, EVENT, Friend, TYPES } from "./index.ts";';
/** The bundler's own loader, which a page has anyway as soon as it loads anything late. */
const LOADER = "\0vite/preload-helper.js";
const LOADER_CODE = "export const __vitePreload = (load) => load();";

test("a page that chats loads about 60 KB for it", async () => {
  const result = await build({
    configFile: false,
    logLevel: "warn",
    plugins: [
      {
        name: "page",
        enforce: "pre",
        resolveId: (id) => (id === PAGE ? id : undefined),
        load: (id) => (id === PAGE ? PAGE_CODE : id === LOADER ? LOADER_CODE : undefined),
      },
    ],
    build: {
      write: false,
      rolldownOptions: { input: PAGE, preserveEntrySignatures: "allow-extension" },
    },
  });
  const [{ output }] = [result].flat() as Rolldown.RolldownOutput[];
  const code = collectFirstCode(output);
  expect(code).toContain("wslogin");
  expect(code).not.toContain("sns.group_delete");
  expect(gzipSync(code).length).toBeLessThan(61_100);
}, 30_000);

/** What comes with the page: its own file and all that this one imports, but nothing that is loaded when it is used. */
function collectFirstCode(output: Rolldown.RolldownOutput["output"]): string {
  const fileNames = new Set([output[0].fileName]);
  // A set that grows while it is walked goes on with what was added.
  for (const fileName of fileNames) {
    const file = output.find((other) => other.fileName === fileName);
    if (file?.type === "chunk") file.imports.forEach((name) => fileNames.add(name));
  }
  return output
    .map((file) => (file.type === "chunk" && fileNames.has(file.fileName) ? file.code : ""))
    .join("");
}
