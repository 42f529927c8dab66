const MAX_STILLNESS_MS = 10_000;

/**
 * Undefined when the file is refused. Connections can fall silent without an end, as when a device changes its network:
 * this one fails as soon as nothing has come for a while, however long the whole file may take.
 */
export async function fetchFile(address: string, options?: RequestInit): Promise<Blob | undefined> {
  const stillness = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const allowMore = () => {
    clearTimeout(timer);
    timer = setTimeout(() => stillness.abort(), MAX_STILLNESS_MS);
  };
  allowMore();
  try {
    const { ok, body, headers } = await fetch(address, { ...options, signal: stillness.signal });
    if (!ok) return undefined;

    const watch = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
      transform(part, output) {
        allowMore();
        output.enqueue(part);
      },
    });
    return await new Response(body?.pipeThrough(watch), { headers }).blob();
  } finally {
    clearTimeout(timer);
  }
}
