import { beforeEach, expect, it, vi } from "vitest";

import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { getMuteStateFromFlag } from "../../base/mute-state.ts";
import { MutedFlag } from "../../protocol/index.ts";
import type { RemoteTrack } from "../../track/remote-track.ts";
import type { Room } from "../room.ts";
import type { Downlink } from "../transport/downlink.ts";
import { Subscriptions } from "./subscriptions.ts";

const NOTHING = { audio: false, video: false, smallVideo: false, auxiliary: false };
const BIG_PICTURE = { ...NOTHING, video: true };
const SMALL_PICTURE = { ...NOTHING, smallVideo: true };

const log = { info: () => {}, warn: () => {}, error: () => {} };
const subscribe = vi.fn<Downlink["subscribe"]>();
/**
 * Its methods change nothing, so `isSubscribed` stays false and the last test can subscribe the
 * same track twice without it being filtered out.
 */
const picture = {
  userId: "anna",
  mediaType: 4,
  isSubscribed: false,
  subscribe: () => Promise.resolve(),
  waitHasMediaTrack: () => Promise.resolve(),
  setMediaType: () => {},
} as unknown as RemoteTrack;

/**
 * `subscribeState` stays as given even after a successful call, unless a test changes it itself.
 */
function createDownlink(flag: number, subscribeState = NOTHING): Downlink {
  return {
    userId: "anna",
    muteState: getMuteStateFromFlag(flag, "anna"),
    subscribeState,
    subscribe,
    remoteAudioTrack: {},
    remoteVideoTrack: picture,
    remoteAuxiliaryTrack: {},
  } as unknown as Downlink;
}

function createSubscriptions(downlink: Downlink): Subscriptions {
  const remotePublishedUserMap = new Map([["anna", downlink]]);
  const room = { remotePublishedUserMap, getLogger: () => log, emit: () => {} };
  return new Subscriptions(room as unknown as Room);
}

// `void` keeps the hook from returning the mock: vitest would take a returned function for a
// clean-up and call it.
beforeEach(() => void subscribe.mockReset().mockResolvedValue());

it.each([
  { name: "small", flag: MutedFlag.VIDEO | MutedFlag.SMALL, wanted: SMALL_PICTURE },
  { name: "big, when there is no small one", flag: MutedFlag.VIDEO, wanted: BIG_PICTURE },
])("gets the picture that is preferred: $name", async ({ flag, wanted }) => {
  const subscriptions = createSubscriptions(createDownlink(flag));
  // Nothing is subscribed yet, so this only stores the preference. The one expected call comes
  // from `subscribe` below.
  subscriptions.changeType(true, { userId: "anna" });
  await subscriptions.subscribe(picture);
  expect(subscribe).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(wanted), "main");
});

it("turns to the small picture while the big one is seen, and gives up after ten tries", async () => {
  const downlink = createDownlink(MutedFlag.VIDEO | MutedFlag.SMALL, BIG_PICTURE);
  const subscriptions = createSubscriptions(downlink);
  subscribe.mockRejectedValue(new Error("busy"));
  subscriptions.changeType(true, { userId: "anna" });
  // `changeType` makes the first try and the first nine rounds make the other nine. The last three
  // rounds must find nothing left to do.
  for (let list = 0; list < 12; list++) {
    // The failed try needs these turns to settle; until then `isSubscribing` would make the next
    // check return at once.
    await Promise.resolve();
    await Promise.resolve();
    subscriptions.checkPictureSize(downlink);
  }
  expect(subscribe).toHaveBeenCalledTimes(10);
  expect(subscribe).toHaveBeenCalledWith(
    expect.objectContaining({ video: false, smallVideo: true }),
    "main",
  );
});

it("stays with the big picture when the small one was wanted only for a moment", async () => {
  const downlink = createDownlink(MutedFlag.VIDEO | MutedFlag.SMALL, BIG_PICTURE);
  const subscriptions = createSubscriptions(downlink);
  subscribe.mockImplementation(async (wanted) => {
    // The state changes only after a turn, so the second choice still sees the big picture and
    // starts nothing. The follow-up check after the first switch has to bring the big one back.
    await Promise.resolve();
    Object.assign(downlink, { subscribeState: wanted });
  });
  for (const isSmall of [true, false]) subscriptions.changeType(isSmall, { userId: "anna" });
  await vi.waitFor(() => expect(subscribe).toHaveBeenCalledTimes(2));
  const wanted = expect.objectContaining({ video: true, smallVideo: false });
  expect(subscribe).toHaveBeenLastCalledWith(wanted, "main");
});

it("calls it off when the picture is gone by then, and explains other failures", async () => {
  const subscriptions = createSubscriptions(createDownlink(MutedFlag.VIDEO));
  subscribe.mockRejectedValue(new CoreRtcError({ code: CoreErrorCode.REMOTE_STREAM_NOT_EXIST }));
  await expect(subscriptions.subscribe(picture)).rejects.toMatchObject({
    code: CoreErrorCode.API_CALL_ABORTED,
  });
  subscribe.mockRejectedValue(new Error("busy"));
  await expect(subscriptions.subscribe(picture)).rejects.toThrow(
    "failed to subscribe anna main stream, reason: busy",
  );
});
