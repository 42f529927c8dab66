/*
 * Runs CaptureRecovery.recapture against a hand-made track whose capture can be told to fail, with
 * two cameras listed by a stubbed navigator. The tests read the outcome from the recorded capture
 * and emit calls: another camera taken, a failure told, or nothing opened.
 */
import { beforeEach, expect, it, vi } from "vitest";

import { loggerManager } from "../base/reports/logger.ts";
import { CaptureRecovery, RecaptureMode } from "./capture-recovery.ts";
import type { LocalTrack } from "./local-track.ts";

const refusal = new Error("the camera is busy");
const capture = vi.fn();
const emit = vi.fn();
let track: Partial<Record<keyof LocalTrack, unknown>>;

beforeEach(() => {
  capture.mockReset();
  emit.mockReset();
  const cameras = ["one", "two"].map((deviceId) => ({
    kind: "videoinput",
    deviceId,
    groupId: "",
    label: deviceId,
  }));
  const enumerateDevices = () => Promise.resolve(cameras);
  vi.stubGlobal("navigator", { mediaDevices: { getUserMedia: vi.fn(), enumerateDevices } });
  track = {
    deviceId: "one",
    sourceTrack: { stop: vi.fn() },
    recaptureMode: RecaptureMode.AUTO_SWITCH_NEW_DEVICE,
    log: loggerManager.createLogger({ id: "vt" }),
    capture,
    emit,
    noteSource: vi.fn(),
  };
});

const recapture = () => new CaptureRecovery(track as LocalTrack).recapture("one");

it("takes another camera when the one in use refuses", async () => {
  capture.mockRejectedValueOnce(refusal);
  await recapture();
  expect(capture.mock.calls.map(([{ deviceId }]) => deviceId as string)).toEqual(["one", "two"]);
  expect(emit).toHaveBeenCalledWith("1", expect.anything());
});

it("tells when no camera can be captured", async () => {
  capture.mockRejectedValue(refusal);
  await recapture();
  // Both "one" and "two" refuse here, yet the failure is told once, after the last attempt.
  expect(emit.mock.calls).toEqual([["5", refusal]]);
  expect(track.noteSource).toHaveBeenCalledWith(false);
});

it("opens no device for a track that was closed meanwhile", async () => {
  const recaptured = recapture();
  // recapture has already passed its first check and waits for the device list; the second check
  // is the one that must stop it.
  track.sourceTrack = undefined;
  await recaptured;
  expect(capture).not.toHaveBeenCalled();
});
