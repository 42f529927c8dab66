import { FILE_HOST } from "../web/own-page.ts";

/**
 * What the page may load, run and reach; browsers refuse everything else. A feature that needs more adds it here, as
 * narrow as it can be: "blob:" beside the pictures, a "media-src" of its own, "'wasm-unsafe-eval'" in a "script-src" for
 * compiled modules. Files of people come from the host name of the files alone.
 */
export function pagePolicy(host: string, ownScripts: readonly string[] = []): string {
  const files = `http://${FILE_HOST}:*`;
  return [
    "default-src 'self'",
    // Compiled modules, such as that for digests of files, and by their digests the scripts that stand in the page itself.
    ["script-src 'self' 'wasm-unsafe-eval'", ...ownScripts].join(" "),
    // The build puts small pictures into scripts and styles. What people have just picked is a "blob:". Orders that
    // shops send into a chat have pictures from anywhere; the page itself keeps avatars to the own ones.
    "img-src 'self' data: blob: http: https:",
    // Ringtones come inside a script, so that they sound at once.
    `media-src 'self' data: blob: ${files}`,
    // Not every browser counts sockets of the same host as 'self'. On this machine they have a name of their own, which
    // the client also asks by plain HTTP when a socket stays silent.
    `connect-src 'self' blob: ws://${host} wss://${host} ws://ws.localhost:* http://ws.localhost:* ${files}`,
    // The messaging socket lives in a worker that is made of a text.
    "worker-src 'self' blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; ");
}
