/*
 * Checks how a local video track treats its capture: profiles, muting with and without a picture,
 * content hints and the small stream. A fake camera is given to the track as a custom source
 * before each test, and fake manager and room objects record what the track asks of them. The
 * tests then compare those calls with the state of the camera.
 */
import { beforeEach, expect, it, vi } from "vitest";

import { SMALL_MODE } from "../base/enums.ts";
import type { Room } from "../room/room.ts";
import { LocalVideoTrack } from "./camera-track.ts";
import type { VideoManager } from "./video-manager.ts";

const profile = { width: 320, height: 240, frameRate: 15, bitrate: 250 };

class FakeCamera extends EventTarget {
  readonly kind = "video";
  readonly readyState = "live";
  contentHint = "";
  enabled = true;
  settings = { width: 640, height: 480, frameRate: 15, facingMode: "user" };
  /**
   * Takes over whatever is asked for, so getSettings afterwards reports the new size as an
   * obliging camera would.
   */
  applyConstraints = vi.fn(async (wanted: object) => void Object.assign(this.settings, wanted));

  getSettings(): object {
    return this.settings;
  }
}

let picture: FakeCamera;
let track: LocalVideoTrack;
const manager = {
  smallMode: SMALL_MODE.API,
  // Hands the captured track back as the output, with no processing in between.
  changeInput: (changed: LocalVideoTrack) => changed.setOutputMediaStreamTrack(changed.mediaTrack),
  update: () => Promise.resolve(),
  setWatermark: vi.fn(() => Promise.resolve()),
  deleteWatermark: vi.fn(() => Promise.resolve()),
};
const room = { setBandWidth: vi.fn(), enableSmall: vi.fn(), tuneSender: async () => {} };

beforeEach(async () => {
  vi.stubGlobal(
    "MediaStream",
    class {
      constructor(private readonly tracks: unknown[]) {}
      getTracks = () => this.tracks;
    },
  );
  // The room is shared by all tests here, so the calls of earlier ones must be cleared before
  // bitrates are counted.
  room.setBandWidth.mockReset();
  picture = new FakeCamera();
  track = new LocalVideoTrack(manager as unknown as VideoManager);
  track.room = room as unknown as Room;
  await track.capture({ customSource: picture as unknown as MediaStreamTrack });
});

// The camera goes from 640 * 480 to 320 * 240 once; the second round finds nothing to change and
// must cause neither new constraints nor another bitrate.
it("applies a new profile to the running capture, and its bitrate once", async () => {
  track.setProfile(profile);
  track.setProfile(profile);
  await track.applyProfile();
  await track.applyProfile();
  expect(picture.applyConstraints).toHaveBeenCalledTimes(1);
  expect(picture.settings).toMatchObject({ width: 320, height: 240 });
  expect(room.setBandWidth.mock.calls).toEqual([
    [{ bandwidth: 250, type: "video", videoType: "big" }],
  ]);
});

it("keeps the bitrate of a picture whose size didn't change", async () => {
  // Replaces the obliging version: the call succeeds but the settings stay at 640 * 480, as with a
  // camera that ignores the request.
  picture.applyConstraints.mockResolvedValue(undefined);
  track.setProfile(profile);
  await track.applyProfile();
  expect(room.setBandWidth).not.toHaveBeenCalled();
});

it("never shows the camera between two pictures that stand for it", async () => {
  await track.setMute("a.png");
  await track.setMute("a.png");
  await track.setMute("b.png");
  // Three calls but two pictures: repeating a.png does nothing, and b.png takes its place without
  // a removal, which would let the camera show for a moment. The capture stays enabled meanwhile.
  expect(manager.setWatermark).toHaveBeenCalledTimes(2);
  expect(manager.deleteWatermark).not.toHaveBeenCalled();
  expect(picture.enabled).toBe(true);

  // Plain muting needs no picture, so the last one is removed and the camera's track itself is
  // disabled.
  await track.setMute(true);
  expect(manager.deleteWatermark).toHaveBeenCalledWith("mute");
  expect(picture.enabled).toBe(false);
});

// "motion" is what the track sets by itself; a hint chosen later must also reach the track of the
// next capture.
it("keeps what the encoder was told when the camera is captured anew", async () => {
  expect(picture.contentHint).toBe("motion");
  track.setContentHint("detail");
  const next = new FakeCamera();
  await track.capture({ customSource: next as unknown as MediaStreamTrack });
  expect(next.contentHint).toBe("detail");
});

it("sends a small picture while one is wanted", async () => {
  track.updateSmallConfig(profile);
  track.updateSmallConfig({ ...profile, bitrate: 100 });
  // updateSmallConfig isn't awaited, so the test polls. Two configurations in a row must switch
  // the small stream on just once.
  await vi.waitFor(() => expect(room.enableSmall.mock.calls).toEqual([[true]]));
  expect(track.hasSmall).toBe(true);
  track.stopSmall();
  await vi.waitFor(() => expect(room.enableSmall).toHaveBeenLastCalledWith(false));
  expect(track.hasSmall).toBe(false);
});
