import { fileURLToPath } from "node:url";
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { build, type Rolldown } from "vite";

/** A page that chats and has friends, and nothing else. */
const PAGE = fileURLToPath(new URL("page.js", import.meta.url));
const PAGE_CODE = 'export { Conversation, create, EVENT, Friend, TYPES } from "./index.ts";';

test("a page that chats loads less than 60 KB for it", async () => {
  const result = await build({
    configFile: false,
    logLevel: "warn",
    plugins: [
      {
        name: "page",
        resolveId: (id) => (id === PAGE ? id : undefined),
        load: (id) => (id === PAGE ? PAGE_CODE : undefined),
      },
    ],
    build: {
      write: false,
      rolldownOptions: { input: PAGE, preserveEntrySignatures: "strict" },
    },
  });
  const [{ output }] = [result].flat() as Rolldown.RolldownOutput[];
  expect(output).toHaveLength(1);
  expect(output[0].code).toContain("wslogin");
  expect(gzipSync(output[0].code).length).toBeLessThan(60_000);
}, 30_000);
