/*
 * Turns what the members of one room publish and want into orders to the forwarding, and pushes
 * the result to their clients. A member first says what it publishes; the forwarding is told to
 * expect it, and only its arrival makes the member count as publishing for the others. After a
 * change that can alter a picture or sound, the streams of those who watch are pointed at their
 * sources again, computed from the member's present state. Rooms creates the members and sets
 * their connection and role before it adds them here.
 */
import {
  MEDIA_KINDS,
  PeerLeaveReason,
  SignalCommandCode,
  type MediaKind,
  type MuteState,
  type PublishedUserRecord,
  type PublishedUsersPush,
  type PublishState,
  type RoomUserRecord,
  type WantedMedia,
} from "#media/protocol";
import type { Forwarding } from "../forwarding/forwarding.ts";
import type { RoomCodec } from "./abilities.ts";
import { PICTURE_BITS, type Member, type Subscription } from "./member.ts";

/** How busy a thread of the room is when packets begin to wait: who comes then, or starts a camera, sends sound alone. */
const FULL_LOAD = 0.75;

/** Who is in, who publishes what, and who watches whom. Whatever changes is told to the others at once. */
export class Room {
  codec: RoomCodec = "h264";
  private readonly members = new Map<string, Member>();

  /**
   * All rooms share this one, so a room has to take out the connections, streams and sources of
   * its members itself.
   */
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

  get connections(): number[] {
    return [...this.members.values()].flatMap((member) => member.connections);
  }

  /** Everybody who publishes something that the member gets, itself included. */
  publishersFor({ getsPictures }: Member): PublishedUserRecord[] {
    // For somebody who gets no pictures, a member with sound and a camera is listed without its
    // picture bits, and one with only a screen is left out.
    return [...this.members.values()]
      .filter((member) => (getsPictures ? member.isPublishing : member.arrived.has("audio")))
      .map(({ userId, tinyId, flag }) => ({
        userId,
        srcTinyId: tinyId,
        flag: getsPictures ? flag : flag & ~PICTURE_BITS,
      }));
  }

  find(tinyId: string): Member | undefined {
    return this.members.get(tinyId);
  }

  add(member: Member): void {
    this.members.set(member.tinyId, member);
    // The member is in the map by now, so its own connection counts in the load.
    member.isSoundAlone = this.forwarding.likelyLoadOf(this.connections) > FULL_LOAD;
    member.getsPictures = !member.isSoundAlone;
    this.pushToOthers(member, SignalCommandCode.PEER_JOIN, toRecord(member));
  }

  remove(member: Member, reason: PeerLeaveReason): void {
    // Taken out first, so that the loops and pushes below no longer meet it. What has arrived from
    // it is not cleared, which is why its publishing can still be asked for at the end.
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
    // Has to come before the rest: the list is derived from the subscriptions and the two numbers
    // that are cleared below.
    for (const connection of member.connections) this.forwarding.close(connection);
    member.subscriptions.clear();
    member.sharedConnection = 0;
    member.uplinkConnection = 0;
  }

  /** Something counts as published once it has also arrived. */
  setPublished(member: Member, state: PublishState): void {
    // Copied before anything changes, to find out at the end whether the others have to be told.
    const { flag, isSoundAlone } = member;
    // Compared with the state told before, so saying the same again is no new start.
    if (state.bigVideo && !member.toldState.bigVideo) this.handleCameraStart(member);
    for (const kind of MEDIA_KINDS) {
      // A kind that is withdrawn has to arrive again before it counts. If sound and camera had
      // arrived and only sound is told now, the camera's bit goes and the others hear of it.
      if (!state[kind]) member.arrived.delete(kind);
      // Each time anew: what is expected before anything carries it gets lost.
      else if (!member.arrived.has(kind)) this.forwarding.expect(member.sources[kind]);
    }
    member.toldState = state;
    this.showToWatchers(member);
    if (member.flag !== flag || member.isSoundAlone !== isSoundAlone) this.pushPublishers();
  }

  setMuted(member: Member, muteState: MuteState): void {
    const flag = member.flag;
    member.muteState = muteState;
    // Muting alters only the flag; the streams stay connected to their sources.
    if (member.flag !== flag) this.pushPublishers();
  }

  handleArrived(member: Member, kind: MediaKind): void {
    // Pictures of a member that sends sound alone are ignored and not remembered. When pictures
    // may begin, they are expected anew, since they are still missing among what has arrived.
    if (!member.state[kind] || member.arrived.has(kind)) return;

    member.arrived.add(kind);
    this.showToWatchers(member);
    this.pushPublishers();
  }

  /** For a member that has sent sound alone. */
  letPicturesBegin(member: Member): void {
    // Must run before both flags change: it does nothing for a member that gets pictures already,
    // and the member's own camera is left out only while it still sends sound alone.
    this.expectOthersPictures(member);
    member.isSoundAlone = false;
    member.getsPictures = true;
    // The told state is the same, so no camera start is seen and the load can't hold the member
    // back again. Nor is the new flag noticed as a change here; the push to everybody comes from
    // the caller.
    this.setPublished(member, member.toldState);
    for (const subscription of member.subscriptions.values()) this.show(member, subscription);
  }

  subscribe(watcher: Member, subscription: Subscription): void {
    const old = watcher.subscriptions.get(subscription.publisher);
    // Another connection or other stream numbers would leave the old ones behind in the
    // forwarding. With the same ones, showing again is enough.
    if (old && !hasSameStreams(old, subscription)) this.endSubscription(watcher, old.publisher);
    watcher.subscriptions.set(subscription.publisher, subscription);
    this.show(watcher, subscription);
  }

  /** The streams stay, so that something else can be wanted later. */
  changeWanted(watcher: Member, subscription: Subscription, wanted: WantedMedia): void {
    subscription.wanted = wanted;
    this.show(watcher, subscription);
  }

  endSubscription(watcher: Member, publisher: Member): void {
    const subscription = watcher.subscriptions.get(publisher);
    if (!subscription) return;

    watcher.subscriptions.delete(publisher);
    const { connection, ssrcs } = subscription;
    // A connection of its own carries just this subscription and can go whole. The shared one also
    // carries the member's other media, so only the three streams are taken out.
    if (connection !== watcher.sharedConnection) {
      this.forwarding.close(connection);
      return;
    }
    for (const ssrc of [ssrcs.audioSsrc, ssrcs.bigVideoSsrc, ssrcs.auxVideoSsrc]) {
      this.forwarding.removeStream(connection, ssrc);
    }
  }

  /** Somebody would see nobody otherwise. It stays so until the room is empty. A newcomer learns it from the answer. */
  turnToVp8(newcomer?: Member): void {
    if (this.codec === "vp8") return;

    this.codec = "vp8";
    for (const member of this.members.values()) {
      if (!member.sharedConnection || member === newcomer) continue;
      member.client?.push(SignalCommandCode.FALLBACK_CODEC, { codec: this.codec });
    }
  }

  pushPublishers(): void {
    const unreachable = [...this.members.values()].filter((member) => member.isUnreachable);
    const unreachableUsers = unreachable.map(({ userId }) => userId);
    // The list depends on who receives it, and is sent whole each time, so a client that missed
    // one catches up with the next.
    for (const member of this.members.values()) {
      const { isSoundAlone } = member;
      member.client?.push(SignalCommandCode.UPDATE_REMOTE_MUTE_STAT, {
        userList: this.publishersFor(member),
        mixRobotList: [],
        isSoundAlone,
        unreachableUsers,
      } satisfies PublishedUsersPush);
    }
  }

  pushToOthers(from: Member, command: SignalCommandCode, data: object): void {
    for (const member of this.members.values()) {
      // Nothing is kept for a member whose socket is lost; it misses the push.
      if (member !== from) member.client?.push(command, data);
    }
  }

  private handleCameraStart(member: Member): void {
    // This can only hold pictures back, never release them: at a load of 0.8 the camera has to
    // wait, at exactly 0.75 it may start.
    if (this.forwarding.loadOf(this.connections) > FULL_LOAD) member.isSoundAlone = true;
    if (member.isSoundAlone) return;

    for (const watcher of this.members.values()) this.expectPicture(watcher);
  }

  private expectOthersPictures(member: Member): void {
    if (member.getsPictures) return;
    for (const { state } of this.members.values()) if (state.bigVideo) this.expectPicture(member);
  }

  private expectPicture({ connections: [first] }: Member): void {
    // The first is the shared connection, or else the one it publishes over, or else one that it
    // watches over. A member without any is passed over.
    if (first) this.forwarding.expectPicture(first);
  }

  private showToWatchers(publisher: Member): void {
    for (const watcher of this.members.values()) {
      const subscription = watcher.subscriptions.get(publisher);
      if (subscription) this.show(watcher, subscription);
    }
  }

  private show(
    { getsPictures }: Member,
    { publisher, connection, ssrcs, wanted }: Subscription,
  ): void {
    const { state, sources } = publisher;
    const sourceOf = (kind: MediaKind | undefined) => {
      // Asks what is told and not what has arrived, so a stream has its source before the first
      // packet. Source 0 stands for nothing to show.
      const isShown = kind && state[kind] && (kind === "audio" || getsPictures);
      return isShown ? sources[kind] : 0;
    };
    // With sources 2 for the big and 3 for the small picture, both arrived: who wants the big one
    // gets source 2 and small source 3, who wants the small one gets source 3 and small source 0.
    // Before the small one arrives, both get source 2 and small source 0.
    const picture = choosePicture(publisher, wanted);
    const hasSmall = publisher.arrived.has("smallVideo");
    const streams = [
      {
        ssrc: ssrcs.audioSsrc,
        rtxSsrc: 0,
        isPicture: false,
        isScreen: false,
        source: sourceOf(wanted.audio ? "audio" : undefined),
        smallSource: 0,
      },
      {
        ssrc: ssrcs.bigVideoSsrc,
        rtxSsrc: ssrcs.bigVideoRtxSsrc,
        isPicture: true,
        isScreen: false,
        source: sourceOf(picture),
        smallSource: hasSmall && picture === "bigVideo" ? sourceOf("smallVideo") : 0,
      },
      {
        ssrc: ssrcs.auxVideoSsrc,
        rtxSsrc: ssrcs.auxVideoRtxSsrc,
        isPicture: true,
        isScreen: true,
        source: sourceOf(wanted.auxVideo ? "auxVideo" : undefined),
        smallSource: 0,
      },
    ];
    for (const stream of streams) if (stream.ssrc) this.forwarding.show({ connection, ...stream });
  }
}

/** Who wants the small picture gets the big one until there is a small one. */
function choosePicture(publisher: Member, wanted: WantedMedia): MediaKind | undefined {
  // The big one wins when both are wanted.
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
