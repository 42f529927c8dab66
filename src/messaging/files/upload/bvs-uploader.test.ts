/*
 * Runs BvsUploader against a scripted storage and a fake service to pin down which failures are
 * tried again, and where. Each test lists the storage's answers in advance; ScriptedRequest takes
 * one per attempt and notes the address, while fakeCore counts the requests for a signature. The
 * two counts tell a repeated upload to the same place from one that asked for a new address.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { PluginCore } from "../../core/plugin-services.ts";
import { isNetworkFailure } from "../../core/errors/interruptions.ts";
import { BvsUploader } from "./bvs-uploader.ts";

/** What the storage answers to each attempt; 0 is a lost connection. */
let answers: { status: number; body?: string; date?: string }[];
let addresses: string[];
let requestCount: number;
let signature: object;

class ScriptedRequest extends EventTarget {
  readonly upload = new EventTarget();
  status = 0;
  responseText = "";
  private date: string | null = null;

  open(_method: string, url: string): void {
    addresses.push(url);
  }

  getResponseHeader(): string | null {
    return this.date;
  }

  send(): void {
    // An attempt beyond the script finds no answer and throws here, so a test can't pass with too
    // many attempts.
    const { status, body = "", date = null } = answers.shift()!;
    Object.assign(this, { status, responseText: body, date });
    // The event must come after send has returned, as with a real request. A status such as 500
    // still arrives as "load"; only 0 becomes "error".
    queueMicrotask(() => this.dispatchEvent(new Event(status ? "load" : "error")));
  }
}

beforeEach(() => {
  vi.stubGlobal("XMLHttpRequest", ScriptedRequest);
  addresses = [];
  requestCount = 0;
  signature = { str_upload_url: "http://a.example/1", str_download_url: "http://a.example/1" };
});

// Answers left over mean that fewer attempts were made than the test expects.
afterEach(() => expect(answers).toEqual([]));

function upload(
  uploader = new BvsUploader(fakeCore()),
  file = new File(["x"], "notes.txt"),
): Promise<unknown> {
  return uploader.uploadToBVS({
    file,
    message: { from: "ann", conversationType: "C2C" } as never,
    uploadFileType: 255,
    onProgress: () => {},
  });
}

function fakeCore(): PluginCore {
  return {
    store: { get: () => undefined },
    utils: {},
    OuterConstant: {},
    ssoLog: { debug: () => {} },
    helper: {
      generateBvsSpecifiedData: (content: object) => ({ head: content }),
      getRequestId: () => "1",
    },
    channel: {
      sendPacket: async () => {
        requestCount++;
        // Failing the first request makes each new fakeCore go through the one repetition in
        // upload(), so a plain upload counts two requests, not one.
        if (requestCount === 1) throw new Error("timeout");
        return { rpt_pre_sig: [signature] };
      },
    },
  } as never;
}

const HOUR_MS = 3_600_000;
const expired = JSON.stringify({ Code: "AccessDenied", Message: "Request has expired" });
const inAnHour = () => new Date(Date.now() + HOUR_MS).toUTCString();

// A 500 is repeated by uploadFile with the signature it has, so the count stays at two even when
// both attempts fail.
test.each([
  ["a fault of the storage is tried once more", [{ status: 500 }, { status: 200 }], undefined],
  ["but not for ever", [{ status: 500 }, { status: 500 }], { code: 500 }],
  ["a refusal is final", [{ status: 404, body: "no" }], { code: 404, message: '"no"' }],
  [
    "so is a forbidden upload",
    [{ status: 403 }],
    { errorMessage: "Upload failed with status 403" },
  ],
])("%s", async (_name, script, failure) => {
  answers = script;
  if (failure) await expect(upload()).rejects.toMatchObject(failure);
  else await expect(upload()).resolves.toMatchObject({ downloadUrl: "http://a.example/1" });
  // The first request for an address has failed.
  expect(requestCount).toBe(2);
});

test("a refusal for its time is tried again when the clocks differ, and only once for the same difference", async () => {
  answers = [{ status: 403, body: expired, date: inAnHour() }, { status: 200 }];
  // The measured clock difference is kept in the uploader, so both uploads must share one. The
  // first refusal moves it from 0 to about 3,600,000 ms and allows a retry; the second differs by
  // less than the 30,000 ms tolerance and is final.
  const uploader = new BvsUploader(fakeCore());
  await upload(uploader);
  answers = [{ status: 403, body: expired, date: inAnHour() }];
  await expect(upload(uploader)).rejects.toThrow("403");
});

test("a lost connection is tried once more, at a new address", async () => {
  const lost = { code: 0, message: "CORS blocked or network error" };
  // Each lost attempt ends a whole try, and the next one asks for a signature again: two requests
  // in the first try and one in the second make three.
  answers = [{ status: 0 }, { status: 0 }];
  await expect(upload()).rejects.toMatchObject(lost);
  // The first request for an address has failed.
  expect(requestCount).toBe(3);
});

test("when a proxy doesn't reach the storage, the service is asked for a new address first", async () => {
  // 502 counts as a storage that was not reached, and that is checked before the general rule for
  // 500 to 599. Otherwise the same address would be used again and the count would stay at two.
  answers = [{ status: 502 }, { status: 200 }];
  await upload();
  // The first request for an address has failed.
  expect(requestCount).toBe(3);
});

test("a file that is gone is no fault of the network, and not tried again", async () => {
  const file = new File(["x"], "notes.txt");
  // The digest reads through slice as well. Its failure is caught there and the file gets a random
  // name, so the upload still gets as far as the request.
  vi.spyOn(file, "slice").mockImplementation(() => {
    throw new DOMException("It has been deleted", "NotReadableError");
  });
  answers = [{ status: 0 }];
  const failure = await upload(undefined, file).catch((error: unknown) => error);
  expect(failure).toMatchObject({ message: expect.stringContaining("can't be read") });
  expect(isNetworkFailure(failure)).toBe(false);
});

test("another address of the storage is tried when the first refuses", async () => {
  // Passed on as uploadIP only while no proxyServer is set; the fake store holds no settings.
  signature = { ...signature, str_final_ip: "10.0.0.1" };
  answers = [{ status: 500 }, { status: 200 }];
  await upload();
  expect(addresses).toEqual(["http://a.example/1", "https://10.0.0.1/1"]);
});

test("what the storage has already is not sent again", async () => {
  signature = { ...signature, uint32_exist_flag: 1 };
  // With the flag set, upload() returns the signature before it creates a target, so even a single
  // send would fail on the empty script.
  answers = [];
  await upload();
  expect(addresses).toEqual([]);
});
