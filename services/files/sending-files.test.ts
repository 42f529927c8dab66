/*
 * Sends files with the real messaging client through a running service, from ann to ben, and
 * checks what arrives. Ann's connection passes through a TestLine that tests can cut or silence,
 * while ben is connected directly. Uploads use UploadRequest as the global XMLHttpRequest, so
 * tests can spy on its methods to lose pieces or let time pass between them. Service, clients and
 * the faked clock are shared by all tests. Ben's list of messages is emptied before each one, so a
 * test must not end while messages to him are still on their way.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import sharp from "sharp";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";

import { TestLine } from "../testing/test-line.ts";
import { TestService } from "../testing/test-service.ts";
import { UploadRequest } from "../testing/test-upload-request.ts";

/**
 * Only types are taken here. The module itself is loaded in enter, once for each client.
 */
type Messaging = typeof import("#messaging");
type ChatMessage = import("#messaging").ChatMessage;
type FileContent = import("#messaging").FileContent;
type ImageContent = import("#messaging").ImageContent;

const MEGABYTE = 1024 * 1024;
const TO_ANN = { to: "annika", conversationType: "C2C" };
const TO_BEN = { to: "benjamin", conversationType: "C2C" };

let service: TestService;
/** Ann's. */
let line: TestLine;
let ann: Awaited<ReturnType<typeof enter>>;
let ben: typeof ann;

beforeAll(async () => {
  // Goes like any other, and jumps where a wait is long.
  const toFake = ["setTimeout", "clearTimeout", "Date", "performance"] as const;
  // Only these are faked. The pause from node:timers/promises keeps to real time, which pass
  // relies on.
  vi.useFakeTimers({ toFake: [...toFake], shouldAdvanceTime: true });
  service = await TestService.start();
  line = await TestLine.open(service.port);
  // The port goes into both addresses of a client, so ann's uploads cross the line as well as her
  // messages.
  ann = await enter("annika", line.port);
  ben = await enter("benjamin");
});

beforeEach(() => {
  vi.stubGlobal("XMLHttpRequest", UploadRequest);
  // Emptied in place, because the listener in enter holds on to this very array.
  ben.received.length = 0;
});

// The clients leave while line and service still answer, and the real clock returns last.
afterAll(async () => {
  await Promise.all([ann.client.destroy(), ben.client.destroy()]);
  line.close();
  await service.stop();
  vi.useRealTimers();
});

/** Logs in with modules of its own, as on another device. */
async function enter(name: string, port = service.port) {
  const { userID, userSig } = await service.register(name);
  // Without this the second import would return the same modules, and ben's service addresses
  // would be set in the ones that ann uses.
  vi.resetModules();
  // oxlint-disable-next-line no-restricted-imports -- Here the service meets its real client.
  const messaging: Messaging = await import("#messaging");
  const { create, setServiceSites, EVENT, Conversation, MessageEnhancer, RichMediaMessage } =
    messaging;
  setServiceSites({
    addresses: { DEFAULT: `ws://ws.localhost:${port}` },
    fileAddress: `http://files.localhost:${port}`,
  });
  const client = create({ SDKAppID: 1600000001 })!;
  client.setLogLevel(4);
  client.use([Conversation, MessageEnhancer, RichMediaMessage]);
  const received: ChatMessage[] = [];
  client.on(EVENT.MESSAGE_RECEIVED, ({ data }) => void received.push(...data));
  await client.login({ userID, userSig });
  // A finished login doesn't yet mean that the client can send, so this waits until it is ready.
  await vi.waitFor(() => expect(client.isReady()).toBe(true));
  return { client, received };
}

/**
 * Expects exactly one message since the test began. A test that sends more has to look at
 * ben.received itself.
 */
async function nextForBen<Payload>(): Promise<Payload> {
  await vi.waitFor(() => expect(ben.received).toHaveLength(1));
  return ben.received[0].payload as Payload;
}

test("a picture arrives in three sizes, and looks the same when it is passed on", async () => {
  const content = await sharp({
    create: { width: 1600, height: 1200, channels: 3, background: "teal" },
  })
    .jpeg()
    .toBuffer();
  const heard: number[] = [];
  const picture = ann.client.createImageMessage({
    ...TO_BEN,
    payload: { file: new File([new Uint8Array(content)], "sea.JPG", { type: "image/jpeg" }) },
    onProgress: (fraction) => heard.push(fraction),
  });
  await ann.client.sendMessage(picture);
  // A picture this small reports its progress once, when it is complete.
  expect(heard).toEqual([1]);

  const received = await nextForBen<ImageContent>();
  // The shorter side becomes 198 or 720: 1600 × 0.165 = 264 and 1600 × 0.6 = 960.
  expect(received).toMatchObject({
    imageFormat: 1,
    imageInfoArray: [
      { type: 0, width: 1600, height: 1200, size: content.length },
      { type: 1, width: 264, height: 198 },
      { type: 2, width: 960, height: 720 },
    ],
  });
  for (const { url, width, height } of received.imageInfoArray) {
    const body = await (await fetch(url)).arrayBuffer();
    expect(await sharp(body).metadata()).toMatchObject({ width, height });
  }

  const [message] = ben.received;
  const forwarded = ben.client.createForwardMessage({ ...TO_ANN, payload: message });
  await ben.client.sendMessage(forwarded);
  // Ann's list is not emptied between tests. One message is right here because no other test
  // writes to her.
  await vi.waitFor(() => expect(ann.received).toHaveLength(1));
  const { imageInfoArray: sizes } = ann.received[0].payload as ImageContent;
  // Ann reads through the port of her line and ben through that of the service, so only what
  // follows the host can be compared. The two dots stand for the slashes.
  const pathOf = ({ url }: { url: string }) => url.replace(/^http:..[^/]+/, "");
  // Equal paths mean that the forwarded message points to the files already stored, and nothing
  // was uploaded again.
  expect(sizes.map(pathOf)).toEqual(received.imageInfoArray.map(pathOf));
});

test("only the pictures that were sent last are still held by the sender's device", async () => {
  const release = vi.spyOn(URL, "revokeObjectURL");
  const content = await sharp({
    create: { width: 300, height: 200, channels: 3, background: "teal" },
  })
    .png()
    .toBuffer();
  const pictures = Array.from({ length: 7 }, (_, number) => {
    const file = new File([new Uint8Array(content)], `${number}.png`, { type: "image/png" });
    return ann.client.createImageMessage({ ...TO_BEN, payload: { file } });
  });
  const addressesOf = ({ payload }: ChatMessage) =>
    (payload as ImageContent).imageInfoArray.map(({ url }) => url);
  // Taken before sending, because the message gets other addresses later and this one could no
  // longer be found in it.
  const [[preview]] = pictures.map(addressesOf);
  for (const picture of pictures) await ann.client.sendMessage(picture);

  const isOnDevice = (message: ChatMessage) => addressesOf(message)[0].startsWith("blob:");
  // Of seven pictures the last five keep their address on the device. The first two have moved to
  // those of the service, and the memory behind the first preview is released.
  expect(pictures.map(isOnDevice)).toEqual([false, false, true, true, true, true, true]);
  expect(release).toHaveBeenCalledWith(preview);
  for (const address of addressesOf(pictures[0])) expect((await fetch(address)).ok).toBe(true);
  // Waits for all seven, or late ones would land in the list of the next test.
  await vi.waitFor(() => expect(ben.received).toHaveLength(pictures.length));
});

test.each([
  ["createFileMessage", "plan.pdf", "application/pdf", { fileName: "plan.pdf", fileSize: 29 }],
  ["createAudioMessage", "voice.mp3", "audio/mpeg", { second: 1, size: 29 }],
  ["createVideoMessage", "film.mp4", "video/mp4", { videoFormat: "mp4", videoSize: 29 }],
] as const)("%s sends what others can open", async (operation, name, type, expected) => {
  // 29 bytes long, which is the size expected above. With "ftyp" at byte 4 it also passes as a
  // video.
  const content = "\0\0\0\x18ftypisom and nothing more";
  const file = new File([content], name, { type });
  const message = ann.client[operation]({ ...TO_BEN, payload: { file } });
  await ann.client.sendMessage(message);

  const payload = await nextForBen<Record<"fileUrl" | "url" | "videoUrl" | "thumbUrl", string>>();
  expect(payload).toMatchObject(expected);
  // A payload has its address under one of three names, depending on the kind of message.
  const response = await fetch(payload.fileUrl || payload.url || payload.videoUrl);
  expect(await response.text()).toBe(content);
  // If an address for a still picture is given, it must open, although no cover can be made from
  // this content.
  if (payload.thumbUrl) expect((await fetch(payload.thumbUrl)).status).toBe(200);
});

// The sizes are in bytes, and the files hold nothing but zeros. The code of lies.png is the HTTP
// status for wrong content, so that file gets as far as the service. The last value is the code
// expected from both attempts.
test.each([
  ["createImageMessage", "a.tiff", "image/tiff", 1, 2252],
  ["createImageMessage", "a.png", "image/png", 20 * MEGABYTE, 2253],
  ["createImageMessage", "lies.png", "image/png", 10, 415],
  ["createFileMessage", "empty.txt", "text/plain", 0, 2108],
  ["createFileMessage", "large.zip", "application/zip", 100 * MEGABYTE + 1, 2402],
  ["createAudioMessage", "a.mp3", "audio/mpeg", 20 * MEGABYTE + 1, 2301],
  ["createVideoMessage", "a.webm", "video/webm", 1, 2352],
] as const)(
  "%s with %s fails, and can be tried again",
  async (operation, name, type, size, code) => {
    const file = new File([new Uint8Array(size)], name, { type });
    const message = ann.client[operation]({ ...TO_BEN, payload: { file } });
    await expect(ann.client.sendMessage(message)).rejects.toMatchObject({
      code,
      data: { message },
    });
    // The message itself shows the failure, and the error carries the same object, so that it can
    // be handed to resendMessage.
    expect(message.status).toBe("fail");
    await expect(ann.client.resendMessage(message)).rejects.toMatchObject({ code });
    expect(ben.received).toEqual([]);
  },
);

describe("while a file is sent", () => {
  // Also runs when a test fails halfway, so the next one doesn't start on a broken line.
  afterEach(() => line.mend());

  /** Lets the line break when the upload has begun. */
  function breakDuringUpload(breakLine: () => void): void {
    const { send } = UploadRequest.prototype;
    // Applies to one upload only; the next call reaches the real method again. It has to be a
    // function with its own this, which is the request being sent.
    vi.spyOn(UploadRequest.prototype, "send").mockImplementationOnce(function (
      this: UploadRequest,
      file,
    ) {
      breakLine();
      send.call(this, file);
    });
  }

  /** What comes over the network doesn't follow the stopped clock, and gets a little real time. */
  async function pass(seconds: number): Promise<void> {
    // Goes second by second, so that answers can arrive between the timers. 40 seconds take about
    // 0.8 in real time.
    for (let second = 0; second < seconds; second++) {
      vi.advanceTimersByTime(1000);
      await pause(20);
    }
  }

  test.each([
    ["is cut for a moment", () => line.cut(), 2],
    ["goes silent", () => line.fallSilent(), 40],
  ])("it arrives though the line %s", async (_case, breakLine, seconds) => {
    breakDuringUpload(breakLine);
    // The number makes the content of the two cases differ, so the second file can't pass for the
    // one already stored.
    const file = new File([`notes ${seconds}`], "notes.txt");
    const message = ann.client.createFileMessage({ ...TO_BEN, payload: { file } });
    const sending = ann.client.sendMessage(message);
    await vi.waitFor(() => expect(UploadRequest.prototype.send).toHaveBeenCalled());
    await pass(seconds);
    // The line stays broken for the whole time before. The 15 seconds that follow are for
    // connecting and sending again.
    line.mend();
    await pass(15);
    await sending;
    expect(await nextForBen<FileContent>()).toMatchObject({ fileName: "notes.txt" });
  });
});

/** The first piece arrives, and those that come next are lost. */
function breakAfterFirstPiece(lostCount: number, handleBreak = () => {}) {
  const { send } = UploadRequest.prototype;
  // The first call sends as usual, each of the next lostCount calls fails, and all later ones send
  // again.
  const sending = vi.spyOn(UploadRequest.prototype, "send").mockImplementationOnce(send);
  for (let lost = 0; lost < lostCount; lost++) {
    // Nothing goes out: the request only reports an error, so the service doesn't hear of the
    // piece.
    sending.mockImplementationOnce(function (this: UploadRequest) {
      handleBreak();
      this.dispatchEvent(new Event("error"));
    });
  }
  // Callers restore the spy, or failures that were not used up would hit a later test.
  return sending;
}

test("a file arrives though the page sleeps between its pieces until they are forgotten", async () => {
  const { open } = UploadRequest.prototype;
  // The first piece opens normally. Before the second, 16 minutes pass at once, in which the
  // service drops what it had.
  const sleep = vi
    .spyOn(UploadRequest.prototype, "open")
    .mockImplementationOnce(open)
    .mockImplementationOnce(function (this: UploadRequest, method, url) {
      vi.advanceTimersByTime(16 * 60 * 1000);
      open.call(this, method, url);
    });
  // 120,000 bytes, enough to need more than one piece.
  const content = "north ".repeat(20_000);
  const message = ann.client.createFileMessage({
    ...TO_BEN,
    payload: { file: new File([content], "ways.txt") },
  });
  await ann.client.sendMessage(message);
  const { fileUrl } = await nextForBen<FileContent>();
  expect(await (await fetch(fileUrl)).text()).toBe(content);
  // The second argument is the address. The third request goes to a new one, because the file
  // begins anew instead of going on at the old one.
  expect(sleep.mock.calls[2][1]).not.toBe(sleep.mock.calls[1][1]);
  expect(await readdir(join(service.dataFolder, "files/unfinished"))).toEqual([]);
  sleep.mockRestore();
});

test.each([
  ["by itself after a short break", 1],
  ["when it is sent again after a long one", 3],
])("a file goes on where it was interrupted, %s", async (_case, lostCount) => {
  const sending = breakAfterFirstPiece(lostCount);
  const ranges = vi.spyOn(UploadRequest.prototype, "setRequestHeader");
  // Differs between the two cases, so that the second file really has to be uploaded.
  const content = `west ${lostCount} `.repeat(20_000);
  const message = ann.client.createFileMessage({
    ...TO_BEN,
    payload: { file: new File([content], "ways.txt") },
  });
  // After one loss sendMessage succeeds by itself. If it gives up after several, the same message
  // is sent again.
  await ann.client.sendMessage(message).catch(() => ann.client.resendMessage(message));
  const { fileUrl } = await nextForBen<FileContent>();
  expect(await (await fetch(fileUrl)).text()).toBe(content);
  // Looks at the values of all headers. One range from byte 0 means that the first piece was not
  // sent again.
  expect(ranges.mock.calls.filter(([, range]) => range.startsWith("bytes 0-"))).toHaveLength(1);
  ranges.mockRestore();
  sending.mockRestore();
});

test("a file that is forgotten during its last break begins anew by itself", async () => {
  let breakCount = 0;
  const sending = breakAfterFirstPiece(4, () => {
    breakCount++;
    // The jump comes before the error is reported, so the earlier pieces are already forgotten
    // when the client goes on.
    if (breakCount === 4) vi.advanceTimersByTime(16 * 60 * 1000);
  });
  const file = new File(["east ".repeat(20_000)], "ways.txt");
  const message = ann.client.createFileMessage({ ...TO_BEN, payload: { file } });
  await expect(ann.client.sendMessage(message)).rejects.toMatchObject({ code: 0 });
  // Nothing catches an error here: this one call has to notice the loss and start from the
  // beginning.
  await ann.client.resendMessage(message);
  expect(await nextForBen<FileContent>()).toMatchObject({ fileSize: file.size });
  sending.mockRestore();
});

test.each([
  ["in a short break", 1],
  ["in a long one, before it is sent again,", 3],
])("a file that is changed %s arrives whole, as it is then", async (_case, lostCount) => {
  const file = new File([`first ${lostCount} `.repeat(20_000)], "draft.txt");
  // As long as the first content, 160,000 bytes, so the size doesn't betray the change.
  const content = `later ${lostCount} `.repeat(20_000);
  const changed = new File([content], "draft.txt");
  // Runs before the error is reported, so the next piece is already read from the changed file.
  // Going on from there would join the start of one version to the end of the other.
  const sending = breakAfterFirstPiece(lostCount, () => {
    // As in Firefox: the same file reads otherwise.
    file.slice = (...range) => changed.slice(...range);
  });
  const message = ann.client.createFileMessage({ ...TO_BEN, payload: { file } });
  await ann.client.sendMessage(message).catch(() => ann.client.resendMessage(message));
  const { fileUrl } = await nextForBen<FileContent>();
  expect(await (await fetch(fileUrl)).text()).toBe(content);
  sending.mockRestore();
});

test("a file that can't be known by its content is stored once, however often its message is refused", async () => {
  // Without the bytes no digest can be made, so the client can't recognise the file by its
  // content.
  const digest = vi.spyOn(Blob.prototype, "arrayBuffer").mockRejectedValue(new Error("Too slow"));
  const open = vi.spyOn(UploadRequest.prototype, "open");
  const payload = { file: new File(["film"], "film.zip") };
  // The receiver after the spread replaces ben. Nobody has registered under this name, so the
  // message is refused after the upload.
  const message = ann.client.createFileMessage({ ...TO_BEN, to: "nobody", payload });
  await expect(ann.client.sendMessage(message)).rejects.toThrow();
  await expect(ann.client.resendMessage(message)).rejects.toThrow();
  // Counts over both attempts: the second one uses the file that the first has stored.
  expect(open).toHaveBeenCalledOnce();
  open.mockRestore();
  digest.mockRestore();
});

test("a file that could not be sent for a fault of the network is sent the next time", async () => {
  const file = new File(["more notes"], "notes.txt");
  const message = ann.client.createFileMessage({ ...TO_BEN, payload: { file } });
  // Does nothing on every call, not just the next, so no request gets under way until the spy is
  // restored.
  const open = vi.spyOn(UploadRequest.prototype, "open").mockReturnValue();
  await expect(ann.client.sendMessage(message)).rejects.toMatchObject({
    code: 0,
    data: { message },
  });
  // One call of sendMessage tries twice before it gives up.
  expect(open).toHaveBeenCalledTimes(2);
  open.mockRestore();
  await ann.client.resendMessage(message);
  expect(await nextForBen<FileContent>()).toMatchObject({ fileName: "notes.txt" });
});
