/*
 * Fetches files, WebAssembly modules and scripts, with one shared instance for its users. The
 * calls are nested: retry repeats a whole attempt, and inside it report counts, times and logs
 * that single attempt, so a download that works the third time logs two failures and one success.
 * loadWasm has no retry of its own but falls back to download, which has. report throws errors on,
 * so that retry can act on them and a final failure reaches the caller.
 */
import { hideSecretField } from "#common";

import { runWithRetry } from "../base/retry.ts";
import { DownloadKVKey } from "../base/reports/counter-keys.ts";
import { countOutcome } from "../base/reports/counters.ts";
import { loggerManager } from "../base/reports/logger.ts";
import { normalizeUrl } from "../base/text-forms.ts";

const RETRIES = 3;
const SCRIPT_RETRY_PAUSE_MS = 3000;
const SCRIPT_TIME_BUCKET_MS = 1000;
const NOT_FOUND = 404;

/** Their slashes belong to what they hold. */
const ADDRESS_WITH_CONTENT = /^(data|blob):/;
const ADDRESS_WITHOUT_STREAM = /^(data:application\/octet-stream;base64,|file:\/\/)/;

/** Loads what plug-ins need while the page runs, and tries again when that fails. */
export class FileDownloader {
  private readonly log = loggerManager.createLogger({ id: "fd" });

  download(address: string, options: { type: "arraybuffer" }): Promise<ArrayBuffer>;
  download(address: string, options?: { type?: "blob" }): Promise<Blob>;
  download(
    address: string,
    { type = "blob" }: { type?: "arraybuffer" | "blob" } = {},
  ): Promise<ArrayBuffer | Blob> {
    const url = ADDRESS_WITH_CONTENT.test(address) ? address : normalizeUrl(address);
    const name = `${shorten(url)}, return type: ${type}`;
    return this.retry("download", 0, async () => {
      this.log.info(`download with fetch: ${name}`);
      return this.report(
        DownloadKVKey.FILE,
        `downloaded: ${name}`,
        `download: ${name}`,
        async () => {
          const response = await fetch(url);
          // fetch rejects when no response comes, but not for a status such as 503. That has to
          // become an error here, or the error page would be handed out as the file.
          if (!response.ok) throw new ResponseError(response.status);
          return type === "blob" ? response.blob() : response.arrayBuffer();
        },
      );
    });
  }

  /** Compiles a module while it arrives, where that is possible. */
  loadWasm(url: string, imports: WebAssembly.Imports = {}): Promise<WebAssembly.Instance> {
    const name = shorten(url);
    // Functions vanish in JSON, so an import object whose "env" holds nothing but functions is
    // logged as {"env":{}}.
    this.log.info(`loadWasm ${name}, importObject: ${JSON.stringify(imports)}`);
    return this.report(DownloadKVKey.MODULE, `loadedWasm ${name}`, `loadWasm ${name}`, async () => {
      // Such addresses go straight to the whole file. Streaming compilation accepts only a
      // response of type application/wasm, which an octet-stream address doesn't give.
      if (!ADDRESS_WITHOUT_STREAM.test(url)) {
        try {
          return (await WebAssembly.instantiateStreaming(fetch(url), imports)).instance;
        } catch (error) {
          // Also reached when the server sends another content type or an error status. download
          // then asks for the file anew, with its retries.
          this.log.warn("loadWasm goes on with the whole file", error);
        }
      }
      const bytes = await this.download(url, { type: "arraybuffer" });
      return (await WebAssembly.instantiate(bytes, imports)).instance;
    });
  }

  /** Answers once the script has run. */
  loadScript(url: string): Promise<HTMLScriptElement> {
    return this.retry("loadScript", SCRIPT_RETRY_PAUSE_MS, () => {
      this.log.info(`loadScript ${url}`);
      return this.report(
        DownloadKVKey.SCRIPT,
        `loadedScript ${url}`,
        `loadScript ${url}`,
        () => runScript(url),
        SCRIPT_TIME_BUCKET_MS,
      );
    });
  }

  private retry<Result>(
    name: string,
    pauseMs: number,
    load: () => Promise<Result>,
  ): Promise<Result> {
    return runWithRetry({
      retryFunction: load,
      settings: { retries: RETRIES, timeout: pauseMs },
      onError: ({ error, retry, reject }) => {
        // Only a 404 seen by download ends the tries early. The errors of runScript carry no
        // status, so a missing script is tried again like any other failure.
        if (!(error instanceof ResponseError) || error.status !== NOT_FOUND) {
          retry();
          return;
        }
        this.log.warn(`${name} ${NOT_FOUND}, stop retry`);
        reject(error);
      },
      onRetrying: (count) => this.log.warn(`${name} retrying: ${count}`),
    })();
  }

  private async report<Result>(
    key: number,
    success: string,
    aim: string,
    load: () => Promise<Result>,
    timeBucketMs?: number,
  ): Promise<Result> {
    const startTime = performance.now();
    try {
      const result = await countOutcome(key, load, timeBucketMs);
      this.log.info(`${success}, cost: ${Math.round(performance.now() - startTime)}ms`);
      return result;
    } catch (error) {
      this.log.error(`failed to ${aim}, error:`, error);
      throw error;
    }
  }
}

/**
 * ResponseError is declared further down, which works because it is read only when a load fails,
 * not while this instance is made.
 */
export const fileDownloader = new FileDownloader();

class ResponseError extends Error {
  constructor(readonly status: number) {
    super(`network response was not ok: ${status}`);
  }
}

function runScript(url: string): Promise<HTMLScriptElement> {
  return new Promise((resolve, reject) => {
    const script = document.createElement("script");
    script.crossOrigin = "anonymous";
    script.src = url;
    script.onload = () => resolve(script);
    script.onerror = () => {
      // The failed element is taken out, since the next try appends a new one.
      script.remove();
      reject(new Error("the script did not load"));
    };
    document.head.append(script);
  });
}

/** Whole files in an address don't belong into a log. */
function shorten(url: string): string {
  return String(hideSecretField("url", url));
}
