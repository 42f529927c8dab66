/*
 * Checks how wishes become getUserMedia constraints and how captureDevices behaves when a device
 * refuses. The builders are called directly; the other tests go through a stubbed navigator with
 * an empty device list and fake timers, which must be run on for the pauses between attempts to
 * pass.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { eventLogger } from "../base/reports/event-log.ts";
import { buildAudioConstraints, buildVideoConstraints, captureDevices } from "./capture.ts";

const getUserMedia = vi.fn<(constraints: MediaStreamConstraints) => Promise<unknown>>();

beforeEach(() => {
  vi.useFakeTimers();
  const enumerateDevices = () => Promise.resolve([]);
  vi.stubGlobal("navigator", { mediaDevices: { getUserMedia, enumerateDevices } });
});

afterEach(() => {
  vi.useRealTimers();
  getUserMedia.mockReset();
});

test.each([
  { options: {}, constraints: false },
  { options: { audio: true, useTrueAsConstraint: true }, constraints: true },
  {
    options: { audio: true, sampleRate: 48_000, echoCancellation: "all", noiseSuppression: true },
    constraints: {
      sampleRate: 48_000,
      echoCancellation: "all",
      noiseSuppression: true,
      autoGainControl: true,
    },
  },
  {
    options: { audio: true, echoCancellation: false, noiseSuppression: false },
    constraints: {
      echoCancellation: { exact: false },
      noiseSuppression: { exact: false },
      autoGainControl: true,
    },
  },
  {
    options: {
      audio: true,
      microphoneId: "m1",
      channelCount: 2,
      autoGainControl: false,
      useDeviceIdOnly: true,
    },
    constraints: {
      deviceId: "m1",
      echoCancellation: true,
      noiseSuppression: true,
      autoGainControl: true,
    },
  },
] as const)("asks for a microphone as wanted: %j", ({ options, constraints }) => {
  // In the last row useDeviceIdOnly comes with an ID, so the two channels and the switched-off
  // gain control are left out and the defaults stay.
  expect(buildAudioConstraints(options)).toEqual(constraints);
});

test("asks for a picture of exactly the wanted size, and no larger", () => {
  const wishes = { video: true, width: 1280, height: 720, frameRate: 15 };
  // The ID wins over the side, so no facingMode appears in the result.
  expect(
    buildVideoConstraints({
      ...wishes,
      cameraId: "c1",
      facingMode: "user",
      useExactDeviceId: true,
    }),
  ).toEqual({
    deviceId: { exact: "c1" },
    width: { ideal: 1280, max: 1280 },
    height: { ideal: 720, max: 720 },
    frameRate: 15,
  });
  expect(buildVideoConstraints({ ...wishes, facingMode: "user", useDeviceIdOnly: true })).toEqual({
    facingMode: "user",
  });
  expect(buildVideoConstraints({ video: true })).toBe(true);
});

test("asks a busy camera for less and less, and in the end for any camera", async () => {
  getUserMedia.mockRejectedValue(new DOMException("in use", "NotReadableError"));
  const capture = captureDevices({
    video: true,
    cameraId: "c1",
    width: 640,
    height: 480,
    frameRate: 15,
    useExactDeviceId: true,
    retryWhenExactFailed: true,
  });
  // Attached before the timers run. Otherwise the rejection would come while nothing listens for
  // it, and the run would report it as unhandled.
  const failure = expect(capture).rejects.toMatchObject({ name: "NotReadableError" });
  await vi.runAllTimersAsync();
  await failure;

  // Four calls: the first and three retries. After one failure the maximum and exactness go and 15
  // frames become 10; after two only the ID is left; after three any camera will do.
  expect(getUserMedia.mock.calls.map(([{ video }]) => video)).toEqual([
    {
      deviceId: { exact: "c1" },
      width: { ideal: 640, max: 640 },
      height: { ideal: 480, max: 480 },
      frameRate: 15,
    },
    { deviceId: "c1", width: { ideal: 640 }, height: { ideal: 480 }, frameRate: 10 },
    { deviceId: "c1" },
    true,
  ]);
});

test("tells the report service how often a busy device had to be asked again", async () => {
  const uploadEvent = vi.spyOn(eventLogger, "uploadEvent").mockReturnValue();
  const stream = { getTracks: () => [] };
  // One refusal and then a stream: the count in the uploaded event is therefore 1.
  getUserMedia.mockRejectedValueOnce(new DOMException("Busy", "NotReadableError"));
  getUserMedia.mockResolvedValue(stream);

  const capture = captureDevices({ video: true });
  await vi.runAllTimersAsync();
  expect(await capture).toBe(stream);
  expect(uploadEvent.mock.calls).toEqual([[{ log: "stat-getUserMediaRetry-success-1" }]]);
});

test("says at once that there is no microphone", async () => {
  // The stubbed device list is empty, which is what turns this error's message into the one about
  // a missing microphone.
  getUserMedia.mockRejectedValue(new DOMException("Requested device not found", "NotFoundError"));

  await expect(captureDevices({ audio: true })).rejects.toMatchObject({
    name: "NotFoundError",
    message: expect.stringContaining("no microphone detected"),
  });
  // This error isn't among the retried ones, so the promise settles without any timer being run.
  expect(getUserMedia).toHaveBeenCalledTimes(1);
});
