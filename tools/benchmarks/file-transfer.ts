/**
 * How fast the local service takes and gives a file of 100 MB, and how much memory it needs for that. Beside it, how
 * long the disk takes for the same file by itself.
 */
import { once } from "node:events";
import { open, readFile } from "node:fs/promises";
import { request, type IncomingMessage } from "node:http";
import { join } from "node:path";
import { finished } from "node:stream/promises";

import { TestClient } from "../../services/testing/test-client.ts";
import { LocalService } from "../../tests/service.ts";

const MEGABYTES = 100;
/**
 * An odd count, so that one value lies exactly in the middle: 5 >> 1 is 2, the third of five
 * sorted times.
 */
const TIMES = 5;
const ANY_FILE = 255;

const content = Buffer.alloc(MEGABYTES * 1024 * 1024, "0123456789abcdef");
const service = await LocalService.start();
const account = { username: "sender", nickname: "sender", password: "correct horse" };
const session = await service.post<{ userID: string; userSig: string }>(
  "/api/auth/register",
  account,
);
const client = await TestClient.connect(Number(new URL(service.address).port));
await client.logIn(session);
/**
 * Read after the log-in, so that what a started service with one connected client needs is not
 * taken for the cost of the transfers.
 */
const before = await readMemory();

const times = { disk: [] as number[], upload: [] as number[], download: [] as number[] };
// The order within a round matters: the download asks for the address to which the upload has just
// put the content.
for (let index = 0; index < TIMES; index++) {
  times.disk.push(await measure(writeToDisk));
  const address = await askForUpload(`${index}.zip`);
  times.upload.push(await measure(() => exchange("PUT", address, content)));
  times.download.push(await measure(() => exchange("GET", address)));
}

/**
 * `highest` is the peak since the process began, so it covers the start and the log-in as well as
 * the transfers.
 */
const { now, highest } = await readMemory();
for (const [name, values] of Object.entries(times)) {
  const median = values.sort((one, other) => one - other)[TIMES >> 1];
  // For example, a median of 250 ms gives 100 / 250 * 1000 = 400 MB/s.
  const speed = Math.round((MEGABYTES / median) * 1000);
  console.info(`${MEGABYTES} MB, ${name}: ${Math.round(median)} ms, ${speed} MB/s`);
}
console.info(`memory: ${before.now} MB before, ${now} MB after, ${highest} MB at most`);
client.close();
await service.stop();

async function measure(work: () => Promise<void>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function writeToDisk(): Promise<void> {
  const file = await open(join(service.dataFolder, "measured"), "w");
  await file.write(content);
  // Belongs to the measured time: without it the write could end in the system's cache, and the
  // disk would look faster than it is.
  await file.datasync();
  await file.close();
}

async function askForUpload(name: string): Promise<string> {
  const { rpt_pre_sig: signatures } = await client.ask("im_bvs_msg.simple_sig", {
    uint32_upload_method: 0,
    str_user_id: session.userID,
    rpt_upload_object: [{ uint32_file_id: 1, uint32_file_type: ANY_FILE, str_file_name: name }],
  });
  return service.addressOf(signatures[0].str_upload_url);
}

/** Not by `fetch`, which takes longer than the service. The answer is read and not kept. */
async function exchange(method: string, address: string, body?: Uint8Array): Promise<void> {
  const asked = request(address, { method, headers: { "Content-Length": body?.length ?? 0 } });
  asked.end(body);
  // `once` rejects when the request fails before an answer, which ends the benchmark instead of
  // leaving it waiting.
  const [answer] = (await once(asked, "response")) as [IncomingMessage];
  if (answer.statusCode !== 200) throw new Error(`The service answered ${answer.statusCode}`);
  // An answer that nobody reads would not end, so `resume` throws its bytes away. The measured
  // time thus reaches to the last byte.
  await finished(answer.resume());
}

/** In megabytes, as Linux counts them. */
async function readMemory(): Promise<{ now: number; highest: number }> {
  const status = await readFile(`/proc/${service.processId}/status`, "utf8");
  // The file gives kilobytes: `VmRSS: 204800 kB` becomes 200. A name it lacks gives NaN.
  const read = (name: string) =>
    Math.round(Number(new RegExp(`${name}:\\s+(\\d+)`).exec(status)?.[1]) / 1024);
  return { now: read("VmRSS"), highest: read("VmHWM") };
}
