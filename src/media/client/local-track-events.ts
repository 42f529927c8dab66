import { LocalTrackEvent } from "../base/enums.ts";
import { ErrorCode, ErrorCodeDictionary } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";
import type { LocalVideoTrack } from "../track/camera-track.ts";
import type { LocalTrack } from "../track/local-track.ts";
import type { QVMR } from "./media-client.ts";

/** Tells callers what becomes of a local track on its way to the others. */
export function tellPublishState(client: QVMR, track: LocalTrack): void {
  track.on(LocalTrackEvent.PUBLISH_STATE_CHANGED, ({ error, ...change }) => {
    const publicError = error === undefined ? {} : { error: RtcError.convertFrom(error) };
    client.emit("publish-state-changed", { ...change, ...publicError });
  });
}

/** Tells callers when the user's own picture is there, and whether it plays. */
export function tellPicture(
  client: QVMR,
  track: LocalVideoTrack,
  streamType: "main" | "sub",
): void {
  track.once("first-video-frame", (frame) =>
    client.emit("first-video-frame", { ...frame, streamType }),
  );
  track.on("player-state-changed", (change) =>
    client.emit("video-play-state-changed", { ...change, userId: "", streamType }),
  );
}

/** Tells callers which device a track is captured from, and when there is none any more. */
export function tellDevice(client: QVMR, track: LocalTrack, type: "camera" | "microphone"): void {
  track.on(LocalTrackEvent.DEVICE_CHANGED, (device) =>
    client.emit("device-changed", { type, action: "active", device }),
  );
  track.on(LocalTrackEvent.DEVICE_RECOVER_FAILED, (error) =>
    client.emit(
      "error",
      new RtcError({
        code: ErrorCode.DEVICE_ERROR,
        extraCode:
          type === "camera"
            ? ErrorCodeDictionary.CAMERA_RECOVER_FAILED
            : ErrorCodeDictionary.MICROPHONE_RECOVER_FAILED,
        messageParams: { error },
      }),
    ),
  );
}
