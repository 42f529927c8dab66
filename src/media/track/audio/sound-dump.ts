/*
 * Records several audio nodes through one tap until a timer or an early download ends it, and
 * saves one file per node. Blocks go from the tap's stream into a sink that sorts them by input,
 * and both ways of ending abort the same signal.
 */
import { saveFile } from "../../base/save-file.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { startGetPCM } from "./pcm-tap.ts";
import type { TapChunk } from "./pcm-tap.worklet.ts";

/** Settles at the end of the recording, with the function that saves it. */
export type SoundDump = Promise<() => void> & { download(): void };

/** Records what leaves nodes, by name. Each becomes a file of raw samples: 32-bit floats at 48 kHz. */
export function dumpSound(
  places: Readonly<Record<string, AudioNode | undefined>>,
  seconds: number,
  log: ScopedLogger,
): SoundDump {
  // Missing nodes are dropped before the tap numbers its inputs, so an index into this list is
  // also the input's index in a chunk.
  const inputs = Object.entries(places).flatMap(([name, node]) =>
    node ? [{ name, node, samples: [] as BlobPart[] }] : [],
  );
  const names = inputs.map(({ name }) => name).join(",");
  log.info(`dump audio track ${names}, duration: ${seconds}`);

  const capture = new AbortController();
  const timer = setTimeout(() => {
    log.info('dump audio track complete please input "download()" to download.');
    capture.abort("timeout");
  }, seconds * 1000);
  const download = () => {
    for (const { name, samples } of inputs) saveFile(new Blob(samples), `${name}.pcm`);
    clearTimeout(timer);
    capture.abort("download");
  };

  const sink = new WritableStream<TapChunk>({
    write(chunk) {
      // An input that has no channels at the moment adds nothing, so its file gets no silence for
      // that time.
      for (const [index, [block]] of chunk.entries())
        if (block) inputs[index].samples.push(block as BlobPart);
    },
  });
  const record = async () => {
    const stream = await startGetPCM(inputs.map(({ node }) => node));
    // Aborting cancels the tap and rejects the pipe. That is the normal end, so only other
    // failures reach the caller.
    await stream.pipeTo(sink, { signal: capture.signal }).catch((reason: unknown) => {
      if (!capture.signal.aborted) throw reason;
    });
    return download;
  };
  return Object.assign(
    record().finally(() => clearTimeout(timer)),
    { download },
  );
}
