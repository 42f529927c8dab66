import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { extname, join, normalize, sep } from "node:path";
import type { FilePart, WebReply, WebRequest } from "../web/web-request.ts";
import { pagePolicy } from "./page-policy.ts";

const MEDIA_TYPES = new Map([
  [".html", "text/html; charset=utf-8"],
  [".js", "text/javascript; charset=utf-8"],
  [".mjs", "text/javascript; charset=utf-8"],
  [".css", "text/css; charset=utf-8"],
  [".json", "application/json; charset=utf-8"],
  [".webmanifest", "application/manifest+json"],
  [".txt", "text/plain; charset=utf-8"],
  [".svg", "image/svg+xml"],
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".ico", "image/x-icon"],
  [".woff2", "font/woff2"],
  [".mp3", "audio/mpeg"],
  [".mp4", "video/mp4"],
  [".wasm", "application/wasm"],
]);

/** The build writes a hash into these file names, so a name never gets other content. */
const HASHED_FOLDER = "/assets/";

const PAGE = "/index.html";

/** Errors and the log of calls name many pages below this address; one explains them all. */
const CALL_HELP_FOLDER = "/qvmr/webrtc/doc/";
const CALL_HELP_PAGE = "/pages/call-errors.html";

/** Beside the texts of the page the build leaves compressed ones, the smallest first here. */
const COMPRESSED_FORMS = [
  { encoding: "br", extension: ".br" },
  { encoding: "gzip", extension: ".gz" },
] as const;
const COMPRESSIBLE = /^text|svg/;

const MISSING_FILE_CODES = new Set(["ENOENT", "ENOTDIR", "ENAMETOOLONG"]);

/**
 * Serves the built page. Paths that the page itself understands, such as /home, answer the page. A page that was opened
 * before a new build still finds its parts in the folder of the build before, which also stands in while the new one takes its place.
 */
export class PageFiles {
  private readonly folders: readonly string[];

  constructor(folder: string) {
    this.folders = [folder, `${folder}-before`];
  }

  async answer({ method, path, headers }: WebRequest): Promise<WebReply | undefined> {
    if (method !== "GET" && method !== "HEAD") return undefined;

    const file = fileOf(path);
    const body = file && (await this.find(file));
    if (!body) return undefined;

    const mediaType = MEDIA_TYPES.get(extname(file)) ?? "application/octet-stream";
    const ownScripts = file === PAGE ? await readScriptDigests(body.file) : [];
    const reply = {
      headers: {
        "Content-Type": mediaType,
        "Cache-Control": cacheRule(file),
        "Content-Security-Policy": pagePolicy(headers.host ?? "", ownScripts),
        Vary: "Accept-Encoding",
      },
      body,
    };
    if (!COMPRESSIBLE.test(mediaType)) return reply;

    const encodings = String(headers["accept-encoding"]);
    for (const { encoding, extension } of COMPRESSED_FORMS) {
      const compressed = encodings.includes(encoding) && (await this.find(file + extension));
      if (compressed) {
        return { headers: { ...reply.headers, "Content-Encoding": encoding }, body: compressed };
      }
    }
    return reply;
  }

  private async find(file: string): Promise<FilePart | undefined> {
    for (const folder of this.folders) {
      const path = join(folder, file);
      const length = await findSize(path);
      if (length !== undefined) return { file: path, start: 0, length };
    }
    return undefined;
  }
}

async function readScriptDigests(page: string): Promise<string[]> {
  const scripts = (await readFile(page, "utf8")).matchAll(/<script>(.*?)<\/script>/gs);
  return [...scripts].map(
    ([, script]) => `'sha256-${createHash("sha256").update(script).digest("base64")}'`,
  );
}

/** Nothing when there is no such file. */
async function findSize(path: string): Promise<number | undefined> {
  try {
    const found = await stat(path);
    return found.isFile() ? found.size : undefined;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code && MISSING_FILE_CODES.has(code)) return undefined;
    throw error;
  }
}

/** Answers a path within the page's folder, or nothing for one that would lead out of it. */
function fileOf(path: string): string | undefined {
  let decoded: string;
  try {
    decoded = decodeURIComponent(path);
  } catch {
    return undefined;
  }
  if (decoded.includes("\0")) return undefined;

  // A path that begins at the root can't climb above it.
  const file = normalize(`/${decoded}`).replaceAll(sep, "/");
  if (file.startsWith(CALL_HELP_FOLDER)) return CALL_HELP_PAGE;
  return extname(file) ? file : PAGE;
}

/** A page from a cache beside a newer build record would reload itself without end. */
function cacheRule(file: string): string {
  if (file === PAGE || file === "/version.json") return "no-store";
  if (file.startsWith(HASHED_FOLDER)) return "public, max-age=31536000, immutable";
  return "public, max-age=3600";
}
