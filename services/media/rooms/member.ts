import {
  MEDIA_KINDS,
  MutedFlag,
  PUBLISH_BITS,
  UserRoleNumber,
  type DownlinkSsrcs,
  type MediaKind,
  type MuteState,
  type PictureKind,
  type PublishState,
  type SignalCommandCode,
  type WantedMedia,
} from "#media/protocol";

export const PICTURE_BITS = MutedFlag.VIDEO | MutedFlag.SMALL | MutedFlag.AUX;

export const NOTHING_PUBLISHED: PublishState = {
  audio: false,
  bigVideo: false,
  smallVideo: false,
  auxVideo: false,
};
const NOTHING_MUTED: MuteState = { audio: false, bigVideo: false, auxVideo: false };

/** A way for sound and picture is found sooner, unless something like a firewall is in it. */
const LONGEST_SEARCH_MS = 10_000;

/** The signal socket of a member. */
export interface MemberClient {
  /** Milliseconds. */
  readonly roundTrip: number;
  push(command: SignalCommandCode, data: object): void;
  /** Ends the socket, so that the client comes back with a new one. */
  terminate(): void;
}

/** What a member receives of another one. */
export interface Subscription {
  readonly publisher: Member;
  readonly connection: number;
  readonly ssrcs: DownlinkSsrcs;
  wanted: WantedMedia;
}

/** One user in one room. */
export class Member {
  /** Missing while the socket is lost. */
  client: MemberClient | undefined;
  role: UserRoleNumber = UserRoleNumber.ANCHOR;
  /** Listeners of a live room may not publish. */
  isInLiveScene = false;
  /** The one that all its media share, 0 without it. */
  sharedConnection = 0;
  /** With one connection per stream: the one that it publishes over. */
  uplinkConnection = 0;
  /** When sound and picture could last travel, or were first to. */
  private reachedAt = performance.now();
  /** The service has lost its media, and a new socket alone doesn't bring them back. */
  mustJoinAnew = false;

  /** What it says that it publishes. */
  toldState = NOTHING_PUBLISHED;
  /** The service could hardly keep up when it came, or when its camera started: it sends no pictures for now. */
  isSoundAlone = false;
  /** Who came then gets none either. Nobody loses those that it has. */
  getsPictures = true;
  muteState = NOTHING_MUTED;
  /** What has arrived since the member says that it is published. */
  readonly arrived = new Set<MediaKind>();
  /** Kilobits a second that the lines of those who watch carry, as last told; 0 without a limit. */
  readonly pictureLimits = new Map<PictureKind, number>();
  readonly subscriptions = new Map<Member, Subscription>();

  constructor(
    readonly userId: string,
    readonly tinyId: string,
    /** The numbers of its media in forwarding. They stay whatever connection carries them. */
    readonly sources: Readonly<Record<MediaKind, number>>,
  ) {}

  get connections(): number[] {
    const watched = [...this.subscriptions.values()].map(({ connection }) => connection);
    const all = new Set([this.sharedConnection, this.uplinkConnection, ...watched]);
    return [...all].filter(Boolean);
  }

  /** Whether it is in the room and can neither be heard nor hear. */
  get isUnreachable(): boolean {
    return performance.now() - this.reachedAt > LONGEST_SEARCH_MS;
  }

  get mayPublish(): boolean {
    return !this.isInLiveScene || this.role === UserRoleNumber.ANCHOR;
  }

  /** What the others may get. A screen that they see already stays. */
  get state(): PublishState {
    if (!this.isSoundAlone) return this.toldState;

    const { audio, auxVideo } = this.toldState;
    return { ...NOTHING_PUBLISHED, audio, auxVideo: auxVideo && this.arrived.has("auxVideo") };
  }

  get flag(): number {
    const { muteState } = this;
    let flag = 0;
    for (const kind of MEDIA_KINDS) if (this.arrived.has(kind)) flag |= PUBLISH_BITS[kind];
    if (muteState.audio) flag |= MutedFlag.AUDIO_MUTE;
    if (muteState.bigVideo) flag |= MutedFlag.VIDEO_MUTE;
    if (muteState.auxVideo) flag |= MutedFlag.AUX_MUTE;
    return flag;
  }

  get isPublishing(): boolean {
    return this.arrived.size > 0;
  }

  handleReached(): void {
    this.reachedAt = performance.now();
  }

  forgetPublished(): void {
    this.toldState = NOTHING_PUBLISHED;
    this.muteState = NOTHING_MUTED;
    this.arrived.clear();
  }
}
