import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { fileURLToPath } from "node:url";
import { build, type Plugin, type Rolldown } from "vite";

import { SCRIPT_ENDING } from "../../src/media/plugins/run-time-modules/script-address.ts";
import { FILES, SCRIPTS } from "./modules.ts";

/** Tells the page where the files are. Whoever doesn't import it gets no such files. */
const FOLDER_MODULE = "virtual:run-time-modules";
const DEV_FOLDER = "/run-time-modules";

const PROJECT = fileURLToPath(new URL("../..", import.meta.url));
const SOURCES = `${PROJECT}src/media/plugins/run-time-modules/`;

const MAKERS = new Map<string, () => Promise<Uint8Array | string>>([
  ...Object.entries(SCRIPTS).map(
    ([name, source]) => [name + SCRIPT_ENDING, () => bundle(SOURCES + source)] as const,
  ),
  ...Object.entries(FILES).map(
    ([name, file]) =>
      [name, typeof file === "string" ? () => readFile(PROJECT + file) : file] as const,
  ),
]);

/** Puts what plug-ins load at run time beside the page. */
export function runTimeModules(): Plugin {
  let isBuild = false;
  return {
    name: "run-time-modules",
    configResolved({ command }) {
      isBuild = command === "build";
    },
    configureServer({ middlewares }) {
      middlewares.use(DEV_FOLDER, (request, response, next) => {
        const name = request.url!.slice(1).replace(/\?.*/, "");
        const make = MAKERS.get(name);
        if (!make) return next();

        response.setHeader("Content-Type", mediaTypeOf(name));
        make().then((content) => response.end(content), next);
      });
    },
    resolveId: (id) => (id === FOLDER_MODULE ? `\0${id}` : undefined),
    async load(id) {
      if (id !== `\0${FOLDER_MODULE}`) return undefined;
      if (!isBuild) return folderModule(DEV_FOLDER);

      const files = await Promise.all(
        [...MAKERS].map(async ([name, make]) => ({ name, source: await make() })),
      );
      // Browsers keep what lies in the assets for ever, so other contents need another name.
      const folder = `run-time-${hashOf(files)}`;
      for (const { name, source } of files) {
        this.emitFile({ type: "asset", fileName: `assets/${folder}/${name}`, source });
      }
      return folderModule(`./${folder}`);
    },
  };
}

/** The page's scripts lie in the assets themselves. */
function folderModule(path: string): string {
  return `const script = import.meta.url; export default new URL("${path}", script).href;`;
}

async function bundle(entry: string): Promise<string> {
  const [{ output }] = (await build({
    configFile: false,
    logLevel: "warn",
    root: PROJECT,
    // A classic script has none, and some libraries ask for it before they need it.
    define: { "import.meta.url": '""' },
    build: {
      write: false,
      copyPublicDir: false,
      lib: { entry, formats: ["iife"], name: "runTimeModule" },
    },
  })) as Rolldown.RolldownOutput[];
  return output[0].code;
}

function hashOf(files: readonly { name: string; source: Uint8Array | string }[]): string {
  const hash = createHash("sha256");
  for (const { name, source } of files) hash.update(name).update(source);
  return hash.digest("hex").slice(0, 8);
}

function mediaTypeOf(name: string): string {
  const types: Record<string, string> = { ".js": "text/javascript", ".wasm": "application/wasm" };
  return types[extname(name)] ?? "application/octet-stream";
}
