import type * as contracts from "../base/contracts.ts";
import { SMALL_MODE } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { FramePipelines } from "./frame-pipelines.ts";

/** Decides what a room's pictures look like when they go out or are shown: as they came. */
export class VideoManager extends FramePipelines implements contracts.VideoManager {
  readonly smallTrack = undefined;
  readonly hasSmall = false;
  /** The sender makes the small picture from the big one. */
  readonly smallMode = SMALL_MODE.API;
  mirror = false;
  rotation = 0;
  mixScreen = false;

  changeInput(track: contracts.Track): void {
    track.setOutputMediaStreamTrack(track.mediaTrack);
  }

  removeInput(): void {}

  async update(): Promise<void> {}

  async setWatermark(): Promise<void> {
    throw new CoreRtcError({
      code: CoreErrorCode.NOT_SUPPORTED,
      message: "nothing can be drawn over a picture",
    });
  }

  async deleteWatermark(): Promise<void> {}

  destroy(): void {}
}
