import {
  AnswerCode,
  BannedReason,
  MAX_ROOM_MEMBERS,
  MEDIA_KINDS,
  PeerLeaveReason,
  SceneNumber,
  SignalCommandCode,
  type MediaKind,
  type NetworkStatisticsPush,
  type PictureKind,
  type PictureLimitPush,
  type UserRoleNumber,
} from "#media/protocol";
import { Refusal } from "../../requests/refusal.ts";
import {
  Forwarding,
  type ForwardingHandler,
  type ForwardingSettings,
} from "../forwarding/forwarding.ts";
import type { ConnectionFigures } from "../forwarding/messages.ts";
import { Member, NOTHING_PUBLISHED, type MemberClient } from "./member.ts";
import { Room } from "./room.ts";
import { setInterval, setTimeout } from "../../unattended.ts";

/**
 * A member whose socket is lost keeps its place, and its media go on, for so long after it was last heard. Whoever is in a
 * call gives up only later (`longestWaits.media` in `src/call-engine`), when the others have finished.
 */
const KEEP_LOST_MEMBER_MS = 30_000;

const PUSH_INTERVAL_MS = 2000;

/** How busy the threads of a room are when those who send sound alone may send pictures, one after the other. */
const FREE_LOAD = 0.55;
/** And when all of them may do so at once. */
const CALM_LOAD = 0.25;

/** Which room, of which application. */
export interface RoomName {
  readonly appId: number;
  readonly roomId: string;
  /** The number 5 and the text "5" are two rooms. */
  readonly isText: boolean;
}

export interface Entrance {
  readonly room: RoomName;
  readonly userId: string;
  readonly tinyId: string;
  readonly role: UserRoleNumber;
  readonly scene: SceneNumber;
  /** For all its media, or 0. */
  readonly connection: number;
}

export interface Seat {
  readonly name: string;
  readonly room: Room;
  readonly member: Member;
}

/** All rooms. One begins with its first member and ends with its last. */
export class Rooms implements ForwardingHandler {
  readonly forwarding: Forwarding;
  private readonly rooms = new Map<string, Room>();
  private readonly seats = new Map<Member, Seat>();
  private readonly publishers = new Map<number, { seat: Seat; kind: MediaKind }>();
  private readonly lostMembers = new Map<Member, NodeJS.Timeout>();
  private figures = new Map<number, ConnectionFigures>();
  private lastSource = 0;
  private readonly pushTimer = setInterval(() => this.forwarding.count(), PUSH_INTERVAL_MS);

  constructor(settings: ForwardingSettings) {
    this.forwarding = new Forwarding(settings, this);
  }

  /** Whoever is in the room already moves to the new client, and starts without media. */
  enter(
    client: MemberClient,
    { room: roomName, userId, tinyId, role, scene, connection }: Entrance,
  ): Seat {
    const name = keyOf(roomName);
    const room = this.rooms.get(name) ?? new Room(this.forwarding);
    const known = room.find(tinyId);
    if (!known && room.size >= MAX_ROOM_MEMBERS) {
      throw new Refusal(AnswerCode.ROOM_FULL, `The room has ${MAX_ROOM_MEMBERS} members already`);
    }

    this.rooms.set(name, room);
    const member = known ?? new Member(userId, tinyId, this.createSources());
    if (known) {
      if (known.client !== client) pushRemoved(known, BannedReason.KICK);
      room.dropMedia(known);
      known.forgetPublished();
    }
    member.mustJoinAnew = false;
    member.sharedConnection = connection;
    member.role = role;
    member.isInLiveScene = scene === SceneNumber.LIVE;
    this.place(member, client);
    if (known) {
      room.pushPublishers();
      return this.seats.get(member)!;
    }

    const seat = { name, room, member };
    this.seats.set(member, seat);
    for (const kind of MEDIA_KINDS) this.publishers.set(member.sources[kind], { seat, kind });
    room.add(member);
    return seat;
  }

  /** A new socket in place of a lost one: media and subscriptions go on as they were. */
  resume(client: MemberClient, roomName: RoomName, tinyId: string): Seat | undefined {
    const member = this.rooms.get(keyOf(roomName))?.find(tinyId);
    if (!member || member.mustJoinAnew) return undefined;

    this.place(member, client);
    return this.seats.get(member);
  }

  leave(seat: Seat, reason: PeerLeaveReason): void {
    const { name, room, member } = seat;
    if (!this.seats.delete(member)) return;

    clearTimeout(this.lostMembers.get(member));
    this.lostMembers.delete(member);
    for (const kind of MEDIA_KINDS) this.publishers.delete(member.sources[kind]);
    member.client = undefined;
    room.remove(member, reason);
    if (room.size === 0) this.rooms.delete(name);
  }

  /** The socket is gone, but nobody has left on purpose. */
  handleLostClient(seat: Seat, silenceMs: number): void {
    const { member } = seat;
    member.client = undefined;
    const patience = Math.max(0, KEEP_LOST_MEMBER_MS - silenceMs);
    const timer = setTimeout(() => this.leave(seat, PeerLeaveReason.LOST), patience);
    this.lostMembers.set(member, timer);
  }

  /** For an account that is closed. */
  removeUser(userId: string): void {
    for (const seat of [...this.seats.values()]) {
      if (seat.member.userId !== userId) continue;
      pushRemoved(seat.member, BannedReason.BANNED);
      this.leave(seat, PeerLeaveReason.REMOVED);
    }
  }

  handleArrived(source: number): void {
    const publisher = this.publishers.get(source);
    publisher?.seat.room.handleArrived(publisher.seat.member, publisher.kind);
  }

  handlePictureLimit(source: number, kilobits: number): void {
    const publisher = this.publishers.get(source);
    if (!publisher || publisher.kind === "audio") return;

    const { seat, kind } = publisher;
    const hadLimit = Boolean(seat.member.pictureLimits.get(kind));
    if (!hadLimit && kilobits === 0) return;

    seat.member.pictureLimits.set(kind, kilobits);
    pushPictureLimit(seat.member, kind, kilobits);
  }

  /** The client notices it, too, asks for a new connection and publishes again. */
  handleLost(connection: number): void {
    for (const { room, member } of this.seats.values()) {
      const isItsUplink = [member.sharedConnection, member.uplinkConnection].includes(connection);
      if (isItsUplink) room.setPublished(member, NOTHING_PUBLISHED);
    }
  }

  /** Their clients join anew, as after a restart of the service; the others see them stay. */
  handleDropped(connections: readonly number[]): void {
    const dropped = new Set(connections);
    for (const { room, member } of this.seats.values()) {
      if (!member.connections.some((connection) => dropped.has(connection))) continue;

      room.setPublished(member, NOTHING_PUBLISHED);
      room.dropMedia(member);
      member.mustJoinAnew = true;
      member.client?.terminate();
    }
  }

  handleFigures(figures: readonly ConnectionFigures[]): void {
    this.figures = new Map(figures.map((entry) => [entry.connection, entry]));
    for (const room of this.rooms.values()) {
      for (const member of room.everybody) {
        if (this.isReached(member)) member.handleReached();
        member.client?.push(SignalCommandCode.UPLINK_NETWORK_STATS, this.statisticsOf(member));
      }
    }
    this.letPicturesBegin();
    for (const room of this.rooms.values()) room.pushPublishers();
  }

  async stop(): Promise<void> {
    clearInterval(this.pushTimer);
    for (const timer of this.lostMembers.values()) clearTimeout(timer);
    await this.forwarding.stop();
  }

  private letPicturesBegin(): void {
    const waiting = [...this.seats.values()].filter(({ member }) => member.isSoundAlone);
    const loadOf = ({ room }: Seat) => this.forwarding.loadOf(room.connections);
    const free = waiting.filter((seat) => loadOf(seat) < FREE_LOAD);
    const next = free.find(({ member }) => member.isPublishing) ?? free[0];
    for (const seat of free) {
      if (seat === next || loadOf(seat) < CALM_LOAD) seat.room.letPicturesBegin(seat.member);
    }
  }

  private place(member: Member, client: MemberClient): void {
    clearTimeout(this.lostMembers.get(member));
    this.lostMembers.delete(member);
    member.client = client;
    // What was told while the socket was lost is missing there.
    for (const [kind, kilobits] of member.pictureLimits) pushPictureLimit(member, kind, kilobits);
  }

  private createSources(): Record<MediaKind, number> {
    const next = () => ++this.lastSource;
    return { audio: next(), bigVideo: next(), smallVideo: next(), auxVideo: next() };
  }

  /** Who needs no connection, since there is nothing to send or to get, lacks none. */
  private isReached({ connections }: Member): boolean {
    const isConnected = (id: number) => this.figures.get(id)?.isConnected;
    return connections.length === 0 || connections.some(isConnected);
  }

  private statisticsOf(member: Member): NetworkStatisticsPush {
    const uplink = this.figures.get(member.sharedConnection || member.uplinkConnection);
    const ownTrip = this.roundTripOf(member);
    return {
      isLinePoor: member.connections.some((connection) => this.figures.get(connection)?.isPoor),
      expectAudPkg: uplink?.sound.expected ?? 0,
      recvAudPkg: uplink?.sound.received ?? 0,
      expectVidPkg: uplink?.pictures.expected ?? 0,
      recvVidPkg: uplink?.pictures.received ?? 0,
      rtt: ownTrip,
      wsRtt: member.client?.roundTrip ?? 0,
      delay: [...member.subscriptions.keys()].map((publisher) => {
        const delay = Math.round((ownTrip + this.roundTripOf(publisher)) / 2);
        return { srcTinyId: publisher.tinyId, audioDelay: delay, videoDelay: delay };
      }),
    };
  }

  private roundTripOf(member: Member): number {
    const measured = member.connections.map(
      (connection) => this.figures.get(connection)?.roundTrip,
    );
    return Math.round(measured.find((trip) => trip !== undefined) ?? member.client?.roundTrip ?? 0);
  }
}

export function keyOf({ appId, roomId, isText }: RoomName): string {
  return `${appId} ${isText ? "text" : "number"} ${roomId}`;
}

function pushPictureLimit(member: Member, kind: PictureKind, kilobits: number): void {
  const push: PictureLimitPush = { kind, kilobits };
  member.client?.push(SignalCommandCode.PICTURE_LIMIT, push);
}

function pushRemoved(member: Member, reason: BannedReason): void {
  member.client?.push(SignalCommandCode.CLIENT_BANNED, { reason });
}
