/*
 * Measures when the first sound and the first picture of a remote user's main stream came, counted
 * from the start of the join. A subscription opens a path for the user, a playing track or loaded
 * video data fills in its times once, and the describe methods keep the users of the first
 * publisher list and cap the waiting time. The start is copied from CallTimes when the
 * subscription begins, so it has to be noted by then. ReceivedQuality uses `wasPublished` for the
 * same question about its own streams.
 */
import { PlayerState, RemoteStreamType, UserRole, UserRoleNumber } from "../../base/enums.ts";
import { INNER_EVENT } from "../../base/internal-events.ts";
import { MutedFlag } from "../../protocol/index.ts";
import type { Room } from "../../room/room.ts";
import type { Downlink } from "../../room/transport/downlink.ts";
import type { PublishedUser } from "../../track/user-manager.ts";
import { RoomListener, type Contents } from "../room-listener.ts";
import { LONGEST_WAIT_MS, type CallTimes } from "./call-times.ts";
import type { AudioPath, ReportUserInfo, VideoPath } from "./report-record.ts";

/** Notes how soon a user who enters hears and sees those who were there before. */
export class FirstFrames {
  /**
   * The user id is enough as a key, because the handlers let only main streams through.
   */
  private readonly audioPaths = new Map<string, AudioPath>();
  private readonly videoPaths = new Map<string, VideoPath>();
  /**
   * Undefined until a list comes. An empty list counts as the first one too.
   */
  private firstPublishers: readonly PublishedUser[] | undefined;
  private readonly listener = new RoomListener(this);

  constructor(
    readonly room: Room,
    private readonly times: CallTimes,
  ) {
    this.listener
      .on(INNER_EVENT.RECEIVED_PUBLISHED_USER_LIST, this.handlePublishers)
      .on(INNER_EVENT.SUBSCRIBE_START, this.handleSubscribeStart)
      .on(INNER_EVENT.PLAYER_STATE_CHANGED, this.handlePlayerState)
      .on(INNER_EVENT.VIDEO_LOADED_DATA, this.handleVideoData);
  }

  /** Whether the user published that before this one came. */
  wasPublished(userId: string, bit: number): boolean {
    const user = this.firstPublishers?.find((publisher) => publisher.userId === userId);
    // The bit is tested on its own: a flag of 5 has bit 4 but not bit 2. A user who isn't listed,
    // or a list that hasn't come, counts as flag 0 and gives false.
    return ((user?.flag ?? 0) & bit) !== 0;
  }

  describeAudio(): AudioPath[] {
    // The publishers are checked here and not at the subscription, so it doesn't matter which of
    // the two events came first. The result holds copies, and the stored paths keep their uncapped
    // times.
    return [...this.audioPaths]
      .filter(([userId]) => this.wasPublished(userId, MutedFlag.AUDIO))
      .map(([, path]) => ({
        ...path,
        uint64_play_first_frame_time: limit(path, path.uint64_play_first_frame_time),
      }));
  }

  describeVideo(): VideoPath[] {
    // Only the rendering time is capped; the combining time goes out as it was noted.
    return [...this.videoPaths]
      .filter(([userId]) => this.wasPublished(userId, MutedFlag.VIDEO))
      .map(([, path]) => ({
        ...path,
        uint64_render_first_frame_time: limit(path, path.uint64_render_first_frame_time),
      }));
  }

  close(): void {
    this.listener.close();
  }

  private handlePublishers({ publishedUserList }: Contents<"RECEIVED_PUBLISHED_USER_LIST">): void {
    // Later lists may name users who came after this one, so they must not replace the first.
    this.firstPublishers ??= publishedUserList;
  }

  private handleSubscribeStart(subscription: Contents<"SUBSCRIBE_START">): void {
    const { streamType, remotePublishedUser: user, subscribeState: wanted } = subscription;
    if (streamType !== RemoteStreamType.Main) return;

    const { userId, muteState } = user;
    const path = {
      msg_user_info: describeUser(user),
      uint64_start_enter_time: this.times.enter.uint64_start_time,
    };
    const isVideoWanted = wanted.video || wanted.smallVideo;
    // The first subscription counts; a second one would set times that are already noted back to
    // 0. Wanting only the small picture opens a path as well.
    if (muteState.hasVideo && isVideoWanted && !this.videoPaths.has(userId)) {
      const times = { uint64_render_first_frame_time: 0, uint64_combine_first_frame_time: 0 };
      this.videoPaths.set(userId, { ...path, ...times });
    }
    if (muteState.hasAudio && wanted.audio && !this.audioPaths.has(userId)) {
      this.audioPaths.set(userId, { ...path, uint64_play_first_frame_time: 0 });
    }
  }

  private handlePlayerState({ track, state }: Contents<"PLAYER_STATE_CHANGED">): void {
    if (!track.isRemote || state !== PlayerState.PLAYING) return;
    // The paths don't tell streams apart, so an auxiliary picture would pass for the user's main
    // one.
    if (track.streamType !== RemoteStreamType.Main) return;

    const audioPath = track.isAudio ? this.audioPaths.get(track.userId) : undefined;
    // A track that plays again later doesn't move the first time.
    if (audioPath) audioPath.uint64_play_first_frame_time ||= Date.now();
    const videoPath = track.isAudio ? undefined : this.videoPaths.get(track.userId);
    if (videoPath) videoPath.uint64_render_first_frame_time ||= Date.now();
  }

  private handleVideoData({ track }: Contents<"VIDEO_LOADED_DATA">): void {
    if (!track.isRemote || track.streamType !== RemoteStreamType.Main) return;

    const path = this.videoPaths.get(track.userId);
    if (path) path.uint64_combine_first_frame_time ||= Date.now();
  }
}

function describeUser({ userId, tinyId, role }: Downlink): ReportUserInfo {
  const { ANCHOR, AUDIENCE } = UserRoleNumber;
  // A role other than anchor is reported as audience.
  return {
    str_identifier: userId,
    str_tinyid: tinyId || "0",
    uint32_role: role === UserRole.ANCHOR ? ANCHOR : AUDIENCE,
  };
}

function limit({ uint64_start_enter_time: start }: AudioPath | VideoPath, time: number): number {
  // With a start of 1000, a time of 9000 becomes 6000. A time of 0, for a frame that didn't come,
  // stays 0 because it is the smaller number.
  return Math.min(time, start + LONGEST_WAIT_MS);
}
