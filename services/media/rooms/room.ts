import {
  PeerLeaveReason,
  SignalCommandCode,
  type MuteState,
  type PublishedUserRecord,
  type PublishState,
  type RoomUserRecord,
  type WantedMedia,
} from "#media/protocol";
import type { Forwarding } from "../forwarding/forwarding.ts";
import type { RoomCodec } from "./abilities.ts";
import { MEDIA_KINDS, type MediaKind, type Member, type Subscription } from "./member.ts";

/** Who is in, who publishes what, and who watches whom. Whatever changes is told to the others at once. */
export class Room {
  codec: RoomCodec = "h264";
  private readonly members = new Map<string, Member>();

  constructor(private readonly forwarding: Forwarding) {}

  get size(): number {
    return this.members.size;
  }

  get everybody(): Iterable<Member> {
    return this.members.values();
  }

  get users(): RoomUserRecord[] {
    return [...this.members.values()].map(toRecord);
  }

  /** Everybody who publishes, also whoever asks. */
  get publishers(): PublishedUserRecord[] {
    return [...this.members.values()]
      .filter((member) => member.isPublishing)
      .map(({ userId, tinyId, flag }) => ({ userId, srcTinyId: tinyId, flag }));
  }

  find(tinyId: string): Member | undefined {
    return this.members.get(tinyId);
  }

  add(member: Member): void {
    this.members.set(member.tinyId, member);
    this.pushToOthers(member, SignalCommandCode.PEER_JOIN, toRecord(member));
  }

  remove(member: Member, reason: PeerLeaveReason): void {
    this.members.delete(member.tinyId);
    this.dropMedia(member);
    for (const source of Object.values(member.sources)) this.forwarding.removeSource(source);
    for (const other of this.members.values()) this.endSubscription(other, member);
    const { userId, tinyId: srcTinyId } = member;
    this.pushToOthers(member, SignalCommandCode.PEER_LEAVE, { userId, srcTinyId, reason });
    if (member.isPublishing) this.pushPublishers();
  }

  /** Ends the member's connections and all that it watches. What others watch of it waits for its next connection. */
  dropMedia(member: Member): void {
    const connections = new Set([member.sharedConnection, member.uplinkConnection]);
    for (const { connection } of member.subscriptions.values()) connections.add(connection);
    connections.delete(0);
    for (const connection of connections) this.forwarding.close(connection);
    member.subscriptions.clear();
    member.sharedConnection = 0;
    member.uplinkConnection = 0;
  }

  /** Something counts as published once it has also arrived. */
  setPublished(member: Member, state: PublishState): void {
    const flag = member.flag;
    for (const kind of MEDIA_KINDS) {
      if (!state[kind]) member.arrived.delete(kind);
      // Each time anew: what is expected before anything carries it gets lost.
      else if (!member.arrived.has(kind)) this.forwarding.expect(member.sources[kind]);
    }
    member.state = state;
    this.showToWatchers(member);
    if (member.flag !== flag) this.pushPublishers();
  }

  setMuted(member: Member, muteState: MuteState): void {
    const flag = member.flag;
    member.muteState = muteState;
    if (member.flag !== flag) this.pushPublishers();
  }

  handleArrived(member: Member, kind: MediaKind): void {
    if (!member.state[kind] || member.arrived.has(kind)) return;

    member.arrived.add(kind);
    this.showToWatchers(member);
    this.pushPublishers();
  }

  subscribe(watcher: Member, subscription: Subscription): void {
    const old = watcher.subscriptions.get(subscription.publisher);
    if (old && !hasSameStreams(old, subscription)) this.endSubscription(watcher, old.publisher);
    watcher.subscriptions.set(subscription.publisher, subscription);
    this.show(subscription);
  }

  /** The streams stay, so that something else can be wanted later. */
  changeWanted(subscription: Subscription, wanted: WantedMedia): void {
    subscription.wanted = wanted;
    this.show(subscription);
  }

  endSubscription(watcher: Member, publisher: Member): void {
    const subscription = watcher.subscriptions.get(publisher);
    if (!subscription) return;

    watcher.subscriptions.delete(publisher);
    const { connection, ssrcs } = subscription;
    if (connection !== watcher.sharedConnection) {
      this.forwarding.close(connection);
      return;
    }
    for (const ssrc of [ssrcs.audioSsrc, ssrcs.bigVideoSsrc, ssrcs.auxVideoSsrc]) {
      this.forwarding.removeStream(connection, ssrc);
    }
  }

  /** Somebody would see nobody otherwise. It stays so until the room is empty. */
  turnToVp8(): void {
    if (this.codec === "vp8") return;

    this.codec = "vp8";
    for (const member of this.members.values()) {
      if (!member.sharedConnection) continue;
      member.client?.push(SignalCommandCode.FALLBACK_CODEC, { codec: this.codec });
    }
  }

  pushPublishers(): void {
    const data = { userList: this.publishers, mixRobotList: [] };
    for (const member of this.members.values()) {
      member.client?.push(SignalCommandCode.UPDATE_REMOTE_MUTE_STAT, data);
    }
  }

  pushToOthers(from: Member, command: SignalCommandCode, data: object): void {
    for (const member of this.members.values()) {
      if (member !== from) member.client?.push(command, data);
    }
  }

  private showToWatchers(publisher: Member): void {
    for (const watcher of this.members.values()) {
      const subscription = watcher.subscriptions.get(publisher);
      if (subscription) this.show(subscription);
    }
  }

  private show({ publisher, connection, ssrcs, wanted }: Subscription): void {
    const { state, sources } = publisher;
    const sourceOf = (kind: MediaKind | undefined) => (kind && state[kind] ? sources[kind] : 0);
    const streams = [
      {
        ssrc: ssrcs.audioSsrc,
        rtxSsrc: 0,
        isPicture: false,
        source: sourceOf(wanted.audio ? "audio" : undefined),
      },
      {
        ssrc: ssrcs.bigVideoSsrc,
        rtxSsrc: ssrcs.bigVideoRtxSsrc,
        isPicture: true,
        source: sourceOf(choosePicture(publisher, wanted)),
      },
      {
        ssrc: ssrcs.auxVideoSsrc,
        rtxSsrc: ssrcs.auxVideoRtxSsrc,
        isPicture: true,
        source: sourceOf(wanted.auxVideo ? "auxVideo" : undefined),
      },
    ];
    for (const stream of streams) if (stream.ssrc) this.forwarding.show({ connection, ...stream });
  }
}

/** Who wants the small picture gets the big one until there is a small one. */
function choosePicture(publisher: Member, wanted: WantedMedia): MediaKind | undefined {
  if (wanted.bigVideo) return "bigVideo";
  if (wanted.smallVideo) return publisher.arrived.has("smallVideo") ? "smallVideo" : "bigVideo";
  return undefined;
}

function hasSameStreams(one: Subscription, other: Subscription): boolean {
  return (
    one.connection === other.connection &&
    one.ssrcs.audioSsrc === other.ssrcs.audioSsrc &&
    one.ssrcs.bigVideoSsrc === other.ssrcs.bigVideoSsrc &&
    one.ssrcs.auxVideoSsrc === other.ssrcs.auxVideoSsrc
  );
}

function toRecord({ userId, tinyId, role }: Member): RoomUserRecord {
  return { userId, srcTinyId: tinyId, role };
}
