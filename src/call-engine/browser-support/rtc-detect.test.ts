/*
 * Asks RtcDetect about a made-up browser. The support queries of the media library answer as a
 * capable browser would, and the page's navigator is replaced by one with the devices that a test
 * attaches. Before each test the devices are taken away and all codecs offered; the test then
 * changes what it is about and compares the answer.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { browserSupport } from "#media-cloud";

import { RtcDetect } from "./rtc-detect.ts";

// Vitest moves this above the imports, so device-lists.ts gets the same answers as rtc-detect.ts.
// The factory can't use constants from further down; the codecs come in later through offerCodecs.
vi.mock("#media-cloud", () => ({
  browserSupport: {
    basis: () => ({ os: "Linux", displayResolution: "1280 * 800" }),
    getBrowserInfo: () => ({ browserName: "Chrome", browserVersion: "148.0" }),
    isUsedInHttpProtocol: vi.fn(() => false),
    isMediaDevicesSupported: vi.fn(() => true),
    isWebRTCSupported: vi.fn(() => true),
    isWebSocketsSupported: vi.fn(() => true),
    isBrowserSupported: vi.fn(() => true),
    isWebAudioSupported: () => true,
    isScreenCaptureApiAvailable: () => true,
    isCanvasCaptureStreamAPISupported: () => true,
    isReplaceTrackSupported: () => true,
    checkSystemRequirementsInternal: vi.fn(),
  },
}));

const ALL_CODECS = {
  isH264EncodeSupported: true,
  isVp8EncodeSupported: true,
  isH264DecodeSupported: true,
  isVp8DecodeSupported: true,
};

/**
 * What is given wins over ALL_CODECS: with isH264EncodeSupported false the other three stay true.
 */
function offerCodecs(codecs: Partial<typeof ALL_CODECS> = {}): void {
  const answer = { result: true, detail: { ...ALL_CODECS, ...codecs } };
  vi.mocked(browserSupport.checkSystemRequirementsInternal).mockResolvedValue(answer as never);
}

/** Lists devices as a browser does, and opens them with the picture sizes given. */
function attachDevices(devices: object[], track: object = {}): void {
  // A track has neither capabilities nor settings unless the test gives them; looking for the
  // resolution then fails and leaves it undefined.
  const stream = { getVideoTracks: () => [{ stop: () => {}, ...track }] };
  const mediaDevices = {
    enumerateDevices: async () => devices,
    getUserMedia: vi.fn(async () => stream),
  };
  vi.stubGlobal("navigator", { userAgent: "Browser", mediaDevices });
}

beforeEach(() => {
  // The report looks into the prototype of this class, which would throw where the tests run
  // without one.
  vi.stubGlobal("HTMLVideoElement", class {});
  attachDevices([]);
  offerCodecs();
});

test.each([
  ["nothing missing", () => {}, undefined],
  [
    "no calls",
    () => vi.mocked(browserSupport.isWebRTCSupported).mockReturnValueOnce(false),
    "Your browser does not support WebRTC.",
  ],
  [
    "no devices",
    () => vi.mocked(browserSupport.isMediaDevicesSupported).mockReturnValueOnce(false),
    "Your browser does not support getUserMedia.",
  ],
  ["one codec", () => offerCodecs({ isH264EncodeSupported: false }), undefined],
  [
    "nothing to encode with",
    () => offerCodecs({ isH264EncodeSupported: false, isVp8EncodeSupported: false }),
    "isH264EncodeSupported: false isVp8EncodeSupported: false ",
  ],
  [
    "an old browser",
    () => vi.mocked(browserSupport.isBrowserSupported).mockReturnValueOnce(false),
    "your browser does not qualify, it is recommended to use Chrome and firefox.",
  ],
])("with %s it says whether calls work, and why not", async (_name, prepare, reason) => {
  // A report asks isMediaDevicesSupported twice. The single false goes to findInterfaces, which
  // comes first, and the device list sees true again.
  prepare();
  const answer = reason ? { result: false, reason } : { result: true };
  expect(await new RtcDetect().isQVMRSupported()).toEqual(answer);
});

test("devices are listed once, with labels and the largest picture of each camera", async () => {
  const camera = { deviceId: "c1", groupId: "g", kind: "videoinput", label: "Webcam" };
  const getCapabilities = () => ({
    width: { max: 1920 },
    height: { max: 1080 },
    frameRate: { max: 30 },
  });
  // A lone microphone without a label counts as not allowed, and is named after its place in the
  // list.
  const microphone = { deviceId: "", groupId: "", kind: "audioinput", label: "" };
  attachDevices([camera, camera, microphone], { getCapabilities });
  expect(await new RtcDetect().getDevicesAsync()).toEqual({
    cameras: [{ ...camera, resolution: { maxWidth: 1920, maxHeight: 1080, maxFrameRate: 30 } }],
    microphones: [{ ...microphone, label: "Microphone 1" }],
    speakers: [],
    hasCameraPermission: true,
    hasMicrophonePermission: false,
  });
});

test("cameras that the user hasn't allowed yet are not opened", async () => {
  // The kind video is read as videoinput. One camera without a label means no permission, so it
  // gets no resolution either.
  attachDevices([{ deviceId: "", groupId: "", kind: "video", label: "" }]);
  const { cameras, hasCameraPermission } = await new RtcDetect().getDevicesAsync();
  expect(cameras).toEqual([{ deviceId: "", groupId: "", kind: "videoinput", label: "Camera 1" }]);
  expect(hasCameraPermission).toBe(false);
  expect(navigator.mediaDevices.getUserMedia).not.toHaveBeenCalled();
});
