/*
 * Starts one service for the whole run and checks over HTTP how files are stored and read, with
 * two logged-in clients, ann and ben. A test usually asks for an upload address with sign, sends
 * content to it with put, and reads the same address with fetch. Since all tests share one service
 * and its data folder, each uses file names of its own: signing the same kind and name again for
 * the same client leads back to the stored file. Some tests also look into the folder of
 * unfinished files, or let the database fail once.
 */
import { readdir, readFile } from "node:fs/promises";
import { request } from "node:http";
import { join } from "node:path";
import { crc32 } from "node:zlib";
import { UploadFileType } from "#messaging/protocol";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { TestClient } from "../testing/test-client.ts";
import { TestService } from "../testing/test-service.ts";
import { readFileId } from "./file-address.ts";
import { StoredFiles } from "./stored-files.ts";

const { IMAGE, VIDEO, AUDIO, FILE } = UploadFileType;
const MEGABYTE = 1024 * 1024;
/** 8000 × 8000 points of the same colour. */
const HUGE_PICTURE = "UklGRhwAAABXRUJQVlA4TBAAAAAvP9/PBwdQwChg/wMR0f8A";

let service: TestService;
let ann: TestClient;
let ben: TestClient;

// The service comes first, because enter registers a user with it and connects to its port.
beforeAll(async () => {
  service = await TestService.start();
  ann = await enter("annika");
  ben = await enter("benjamin");
});

afterAll(async () => {
  ann.close();
  ben.close();
  await service.stop();
});

test("a picture is stored once, in three sizes, and read in parts", async () => {
  const content = await picture(1600, 1200).jpeg().toBuffer();
  const { address, isStored } = await sign(ann, IMAGE, "1.JPG");
  expect(isStored).toBe(false);
  // The address is known before there is content, so reading it fails until the upload is
  // complete.
  expect((await fetch(address)).status).toBe(404);
  expect(await put(address, content)).toMatchObject({ status: 200 });
  // A complete file can't be replaced by other content at the same address.
  expect(await put(address, "another")).toMatchObject({ status: 403, code: "AccessDenied" });

  const { rpt_msg_image_info: sizes } = await ann.ask("im_bvs_msg.get_imageinfo", {
    str_image_url: address,
  });
  // The shorter side sets the scale: 720 / 1200 = 0.6 makes 960 × 720, and 198 / 1200 = 0.165
  // makes 264 × 198.
  expect(sizes).toMatchObject([
    { uint32_image_type: 0, uint32_width: 1600, uint32_height: 1200 },
    { uint32_image_type: 2, uint32_width: 960, uint32_height: 720 },
    { uint32_image_type: 1, uint32_width: 264, uint32_height: 198 },
  ]);
  // Measures the pictures themselves, so that the stated sizes can't differ from what is served.
  for (const { str_url: url, uint32_width: width, uint32_height: height } of sizes) {
    const body = await (await fetch(url)).arrayBuffer();
    expect(await sharp(Buffer.from(body)).metadata()).toMatchObject({ width, height });
  }

  // Both ends of a range are included, so 2-5 means four bytes, while the end given to subarray is
  // left out.
  const part = await fetch(address, { headers: { Range: "bytes=2-5" } });
  expect(part.status).toBe(206);
  expect(part.headers.get("Content-Range")).toBe(`bytes 2-5/${content.length}`);
  expect(Buffer.from(await part.arrayBuffer())).toEqual(content.subarray(2, 6));
  // The last byte is at length - 1, so a range that starts at the length holds nothing.
  const late = await fetch(address, { headers: { Range: `bytes=${content.length}-` } });
  expect(late.status).toBe(416);

  // The same user gets the same address and hears that the file is there. For another user the
  // same name is still free.
  expect(await sign(ann, IMAGE, "1.JPG")).toEqual({ address, isStored: true });
  expect(await sign(ben, IMAGE, "1.JPG")).toMatchObject({ isStored: false });
});

// The bytes 4 to 7 are "ftyp", which is enough for isVideo, so the upload succeeds. A missing
// cover must not make it fail: the answer is an empty address, and asking for the cover gives 404.
test("a video that nobody can read names no cover", async () => {
  const address = await upload(VIDEO, "1.mp4", Buffer.from("\0\0\0\x18ftypisom, and then no more"));
  const { download_url: cover } = await ann.ask("im_bvs_msg.video_cover", {
    version: 1,
    cover_name: "",
    snapshot_url: address,
  });
  expect(cover).toBe("");
  expect((await fetch(`${address}?cover`)).status).toBe(404);
});

// The content is the same script each time, so the type can only come from kind and name. An
// ending that AUDIO_TYPES doesn't list gives an empty type, and such a file is offered for saving
// just like a plain one.
test.each([
  [FILE, "page.html", "application/octet-stream", "attachment"],
  [FILE, "../../x.svg", "application/octet-stream", "attachment"],
  [AUDIO, "voice.html", "application/octet-stream", "attachment"],
  [AUDIO, "voice.mp3", "audio/mpeg", null],
])("a file of kind %i named %s is served as %s", async (kind, name, type, disposition) => {
  const { headers } = await fetch(await upload(kind, name, "<script>alert(1)</script>"));
  expect(headers.get("Content-Type")).toBe(type);
  expect(headers.get("Content-Disposition")).toBe(disposition);
  expect(headers.get("X-Content-Type-Options")).toBe("nosniff");
});

test("what is not what its sender says, or too large, is refused", async () => {
  const small = await picture(10, 10).png().toBuffer();
  const photo = await picture(2000, 2000).jpeg().toBuffer();
  // The last value is the expected status. The WebP picture has 64 million points and can't be
  // read row by row, so it exceeds MAX_WHOLE_POINTS. The playlist has none of the names that
  // isVideo looks for at bytes 4 to 7, so it is refused before a cover is tried.
  const cases: [UploadFileType, Uint8Array | string, number][] = [
    [IMAGE, "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>", 415],
    [IMAGE, photo.subarray(0, photo.length / 2), 415],
    [IMAGE, claimSize(small, 30_000), 415],
    [IMAGE, Buffer.from(HUGE_PICTURE, "base64"), 415],
    [IMAGE, "", 400],
    [IMAGE, new Uint8Array(20 * MEGABYTE + 1), 413],
    [VIDEO, "#EXTM3U\nfile:///etc/passwd", 415],
  ];
  for (const [kind, content, status] of cases) {
    const { address } = await sign(ann, kind, "refused.png");
    expect(await put(address, content)).toMatchObject({ status });
    expect((await fetch(address)).status).toBe(404);
  }
});

test("nothing stays of uploads that were cut off, and nothing is charged for them", async () => {
  const { address } = await sign(ann, FILE, "half.zip");
  const folder = join(service.dataFolder, "files/unfinished");
  // Together these announce 1000 megabytes and send four bytes each. If they counted, they would
  // weigh on the upload at the end.
  for (let count = 0; count < 10; count++) {
    const headers = { "Content-Length": 100 * MEGABYTE };
    const half = request(address, { method: "PUT", headers });
    // Destroying a request emits an error, which Node would throw if nobody listened.
    half.on("error", () => {});
    half.write("half");
    // Waits for the folder, so that the cut falls into the middle of the upload and not before it.
    await vi.waitFor(async () => expect(await readdir(folder)).toHaveLength(1));
    half.destroy();
    await vi.waitFor(async () => expect(await readdir(folder)).toEqual([]));
  }
  expect(await put(address, "all of it")).toMatchObject({ status: 200 });
});

test("when the service fails at the last piece of a file, that one alone comes again", async () => {
  const { address } = await sign(ann, FILE, "faults.txt");
  expect(await put(address, "north, ", "bytes 0-6/12")).toMatchObject({ status: 200 });
  // Fails once, after the content has been written. As 7 bytes had arrived before and the error is
  // no refusal, receive keeps the count at 7, and the last piece fits again.
  vi.spyOn(StoredFiles.prototype, "add").mockRejectedValueOnce(new Error("No database"));
  expect(await put(address, "south", "bytes 7-11/12")).toMatchObject({ status: 500 });
  expect(await put(address, "south", "bytes 7-11/12")).toMatchObject({ status: 200 });
  expect(await (await fetch(address)).text()).toBe("north, south");
});

// After 6-7 the count is 8. The late pieces 4-5 and 0-3 start below it and are written over the
// same bytes without emptying the file. The count doesn't fall back to 4, so 8-11 still follows.
test("a file comes in pieces, also when one comes once more and late", async () => {
  const { address } = await sign(ann, FILE, "pieces.txt");
  for (const [start, last] of [
    [0, 3],
    [4, 5],
    [6, 7],
    [4, 5],
    [0, 3],
    [8, 11],
  ]) {
    const range = `bytes ${start}-${last}/12`;
    expect((await fetch(address)).status).toBe(404);
    expect(await put(address, "north, south".slice(start, last + 1), range)).toMatchObject({
      status: 200,
    });
  }
  expect(await (await fetch(address)).text()).toBe("north, south");
});

// Eleven times 100 megabytes would be 1100 if each repetition were charged.
test("a file is charged once, though its first piece comes again and again", async () => {
  const { address } = await sign(ben, FILE, "large.zip");
  for (let count = 0; count < 11; count++) {
    expect(await put(address, "nort", `bytes 0-3/${100 * MEGABYTE}`)).toMatchObject({
      status: 200,
    });
  }
});

test.each([
  ["and the service hears of it", true],
  ["and nobody tells the service", false],
])("a file goes on with the piece that was lost with the line, %s", async (_case, isHeard) => {
  const { address } = await sign(ann, FILE, `train-${isHeard}.txt`);
  expect(await put(address, "nort", "bytes 0-3/12")).toMatchObject({ status: 200 });
  // Promises four bytes and sends two, so the service goes on waiting for the rest of this piece.
  const lost = request(address, {
    method: "PUT",
    headers: { "Content-Length": 4, "Content-Range": "bytes 4-7/12" },
  });
  const isEnded = new Promise((resolve) => lost.on("error", resolve));
  lost.write("h,");
  const content = join(service.dataFolder, "files/unfinished", readFileId(address)!, "content");
  // The two bytes must be on disk first; otherwise the piece would not be interrupted halfway.
  await vi.waitFor(async () => expect(await readFile(content, "utf8")).toBe("north,"));
  // In the other case the old request is still open when the same piece comes again.
  if (isHeard) lost.destroy();

  expect(await put(address, "h, s", "bytes 4-7/12")).toMatchObject({ status: 200 });
  expect(await put(address, "outh", "bytes 8-11/12")).toMatchObject({ status: 200 });
  expect(await (await fetch(address)).text()).toBe("north, south");
  // Where nothing here destroyed the lost request, this also shows that it doesn't stay open for
  // good.
  await isEnded;
});

test("what got no answer may come again when the file is complete, and nothing else in its place", async () => {
  const { address } = await sign(ann, FILE, "again.txt");
  for (let count = 0; count < 2; count++) {
    expect(await put(address, "north, south")).toMatchObject({ status: 200 });
  }
  // A single piece is also accepted afterwards if its bytes match the stored ones. Other content
  // of the same length is not, nor is an empty range whose end lies before its start.
  expect(await put(address, "outh", "bytes 8-11/12")).toMatchObject({ status: 200 });
  expect(await put(address, "north, north")).toMatchObject({ status: 403 });
  expect(await put(address, "", "bytes 5-4/12")).toMatchObject({ status: 403 });
  expect(await (await fetch(address)).text()).toBe("north, south");
});

// Four bytes have arrived of 12. A start at 5 leaves a gap, another total size counts as another
// file, 4-8 means five bytes where four come, and position 7 lies outside a file of 7 bytes.
test.each([
  ["one is missing", "bytes 5-8/12"],
  ["the file has grown", "bytes 4-7/13"],
  ["one is shorter than it says", "bytes 4-8/12"],
  ["one ends behind the file", "bytes 4-7/7"],
])("pieces are refused when %s, and the right one is still taken", async (when, range) => {
  const { address } = await sign(ann, FILE, `${when}.txt`);
  expect(await put(address, "nort", "bytes 0-3/12")).toMatchObject({ status: 200 });
  expect(await put(address, "h, s", range)).toMatchObject({ status: 403 });
  expect((await fetch(address)).status).toBe(404);
  // Fits only if the refused piece has left the count at 4.
  expect(await put(address, "h, south", "bytes 4-11/12")).toMatchObject({ status: 200 });
});

async function enter(name: string): Promise<TestClient> {
  const session = await service.register(name);
  const client = await TestClient.connect(service.port);
  await client.logIn(session as { userID: string; userSig: string });
  return client;
}

/** Asks where to upload a file. */
async function sign(client: TestClient, kind: UploadFileType, name: string) {
  const { rpt_pre_sig: signatures } = await client.ask("im_bvs_msg.simple_sig", {
    uint32_upload_method: 0,
    str_user_id: client === ann ? "annika" : "benjamin",
    rpt_upload_object: [{ uint32_file_id: 1, uint32_file_type: kind, str_file_name: name }],
  });
  const [signature] = signatures;
  // The service is reached without TLS and on a port of its own, so only scheme and port change.
  const address = signature.str_upload_url.replace(
    "https://files.localhost",
    `http://files.localhost:${service.port}`,
  );
  return { address, isStored: signature.uint32_exist_flag === 1 };
}

async function put(address: string, body: Uint8Array | string, contentRange?: string) {
  const origin = `http://localhost:${service.port}`;
  const response = await fetch(address, {
    method: "PUT",
    body: body as BodyInit,
    headers: { Origin: origin, ...(contentRange && { "Content-Range": contentRange }) },
  });
  // Checked for every upload, also a refused one, because a page can't read an answer without this
  // header.
  expect(response.headers.get("Access-Control-Allow-Origin")).toBe(origin);
  const text = await response.text();
  // An answer without a body has no code; parsing an empty text would throw.
  const { Code: code } = JSON.parse(text || "{}") as { Code?: string };
  return { status: response.status, code };
}

async function upload(
  kind: UploadFileType,
  name: string,
  content: Uint8Array | string,
): Promise<string> {
  const { address } = await sign(ann, kind, name);
  expect(await put(address, content)).toMatchObject({ status: 200 });
  return address;
}

/**
 * Not encoded yet: the caller chooses the format.
 */
function picture(width: number, height: number) {
  return sharp({ create: { width, height, channels: 3, background: "teal" } });
}

/** Writes another width and height into the head of a PNG file. */
function claimSize(png: Buffer, pixels: number): Buffer {
  // Works on a copy. In a PNG the first chunk has its type at byte 12, the width at 16, the height
  // at 20 and its checksum at 29.
  const claim = Buffer.from(png);
  claim.writeUInt32BE(pixels, 16);
  claim.writeUInt32BE(pixels, 20);
  // The checksum covers the bytes 12 to 28. Without a new one the file would be refused as
  // damaged, and not for its size.
  claim.writeUInt32BE(crc32(claim.subarray(12, 29)), 29);
  return claim;
}
