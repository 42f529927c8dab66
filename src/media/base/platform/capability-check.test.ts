/*
 * Runs the capability check against a made-up browser whose codecs, devices and stored results
 * each test chooses. `beforeEach` replaces the globals, and `openPage` then imports the module
 * afresh, as a new visit would. A test therefore sets `offers` and any special `navigator` before
 * the check runs.
 */
import { beforeEach, expect, test, vi } from "vitest";

const USER_AGENT = "Browser/1";

/**
 * Shared by all fake connections, so codecs are used up across them.
 */
let offers: string[];

/** A browser that offers one codec after the other, the last one for good. */
class FakeConnection {
  addTrack(): void {}
  addTransceiver(): void {}
  close(): void {}
  async createOffer() {
    const codec = offers.length > 1 ? offers.shift() : offers[0];
    return { type: "offer", sdp: `a=rtpmap:96 ${codec}/90000` };
  }
}

const canvas = {
  getContext: () => ({}),
  captureStream: () => ({ getVideoTracks: () => [{ stop() {} }] }),
};

/** Everything that is known of the page begins anew. */
async function openPage(stored: object = {}) {
  // Without the reset a second import would return the same module, along with results it had
  // kept.
  vi.resetModules();
  // `length` lets the storage count as available, and `getItem` answers the same record whatever
  // the key.
  vi.stubGlobal("localStorage", { length: 0, getItem: () => JSON.stringify(stored) });
  return import("./capability-check.ts");
}

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  const mediaDevices = { getUserMedia() {}, enumerateDevices() {} };
  // Stubbed before each test, which also replaces the `navigator` without devices that a test
  // leaves behind.
  vi.stubGlobal("navigator", { userAgent: USER_AGENT, mediaDevices });
  vi.stubGlobal("document", { createElement: () => canvas });
  vi.stubGlobal("RTCPeerConnection", FakeConnection);
});

test("one codec is enough for calls, and checks that run together are one", async () => {
  offers = ["VP8"];
  const { checkSystemRequirementsInternal } = await openPage();
  const createOffer = vi.spyOn(FakeConnection.prototype, "createOffer");
  const [first, second] = await Promise.all([
    checkSystemRequirementsInternal(30),
    checkSystemRequirementsInternal(30),
  ]);
  // The same object, not just an equal one: the second call joins the check that is under way.
  expect(first).toBe(second);
  expect(first).toMatchObject({
    result: true,
    detail: { isVp8EncodeSupported: true, isH264EncodeSupported: false },
  });
  // Sent and received codecs, and the sent ones again.
  expect(createOffer).toHaveBeenCalledTimes(3);
});

test("without a known codec or without devices there are no calls", async () => {
  offers = ["AV1"];
  const withoutCodec = await openPage();
  expect((await withoutCodec.checkSystemRequirementsInternal(30)).result).toBe(false);

  offers = ["H264"];
  vi.stubGlobal("navigator", { userAgent: USER_AGENT });
  const withoutDevices = await openPage();
  expect((await withoutDevices.checkSystemRequirementsInternal(30)).result).toBe(false);
});

test("what this browser found at the last visit holds until the check is done", async () => {
  offers = ["VP8"];
  const fresh = await openPage();
  const { detail } = await fresh.checkSystemRequirementsInternal(30);
  const expiresIn = Date.now() + 1000;
  const isKnownAtOnce = async (ua: string, known: object) => {
    const checkResult = { result: true, detail: known };
    const page = await openPage({ expiresIn, value: { ua, checkResult } });
    // Not awaited on purpose, so that the next line sees only what the stored record supplied.
    page.capabilityCheck(30);
    return page.isQVMRSupported();
  };
  expect(await isKnownAtOnce(USER_AGENT, detail)).toBe(true);
  expect(await isKnownAtOnce("Browser/2", detail)).toBe(false);
  // The user agent matches, but a detail with one field is not enough to be taken over.
  expect(await isKnownAtOnce(USER_AGENT, { isBrowserSupported: true })).toBe(false);
});
