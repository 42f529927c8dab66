/*
 * Seats users in rooms, moves them between rooms and brings them back after a lost socket. Each
 * way in checks a signature first, then opens a media connection if the client shares one, and
 * only then enters the room and records the seat on the client. Opening a connection takes time,
 * so after waiting the code checks again that the socket is still the right one, and closes the
 * new connection if it isn't. The answers tell the client who publishes, which codecs hold and how
 * to reach the relay.
 */
import {
  AnswerCode,
  PeerLeaveReason,
  SceneNumber,
  SignalCommandCode,
  type ClientAbility,
  type DownlinkSsrcs,
  type JoinAnswer,
  type JoinRequest,
  type LeaveAnswer,
  type RebuildConnectionAnswer,
  type RebuildConnectionRequest,
  type ReconnectRequest,
} from "#media/protocol";
import type { SignatureCheck } from "../../accounts/user-signature.ts";
import { Refusal } from "../../requests/refusal.ts";
import type { ServiceEnd } from "../forwarding/messages.ts";
import {
  canUseH264,
  chooseMedia,
  chooseSentCodec,
  toClientEnd,
  toServerAbility,
} from "../rooms/abilities.ts";
import type { Member } from "../rooms/member.ts";
import { keyOf, type RoomName, type Rooms, type Seat } from "../rooms/rooms.ts";
import { grantRelayAccess, type RelaySettings } from "./relay-access.ts";
import type { Entry, SwitchRequest } from "./request-shapes.ts";
import type { SignalClient } from "./signal-client.ts";

export interface PeopleRegister {
  checkSignature(signature: string, userId: string, appId: number): SignatureCheck;
  /** A text of 15 digits, the same for a user for ever. */
  tinyIdOf(userId: string): string;
}

/** Lets people into rooms, each with a connection for sound and picture. Only who shows a signature gets in. */
export class Entrances {
  constructor(
    readonly rooms: Rooms,
    private readonly people: PeopleRegister,
    /** For those whose own network lets no sound and picture through. */
    private readonly relay?: RelaySettings,
  ) {}

  /**
   * Joins with one shared connection. The signature is checked before the connection opens, so a
   * refused user costs no connection. The room is entered only after the opening succeeded.
   */
  async join(
    client: SignalClient,
    request: Entry & { ability: ClientAbility },
  ): Promise<JoinAnswer> {
    this.checkSignature(client, request.userSig);
    const { connection, service, media } = await this.openConnection(
      client.caller.userId,
      request.ability,
      keyOf(nameOf(client, request)),
    );
    const { room, member } = this.enterWith(connection, client, request);
    // Must happen before the answer is built, because toServerAbility reads room.codec: a newcomer
    // who can't decode H264 would otherwise be told the codec from before the change.
    if (!canUseH264(media.video.decoders)) room.turnToVp8(member);
    return {
      publishers: room.publishersFor(member),
      ability: toServerAbility(media, service, room.codec),
      ...toRelayFields(service),
      iceServer: this.grantRelay(member),
    };
  }

  /** For a client that uses one connection per stream, and opens them later. */
  joinWithoutConnection(client: SignalClient, request: Entry): JoinAnswer {
    this.checkSignature(client, request.userSig);
    this.checkOpen(client);
    const { room, member } = this.enter(client, request);
    // There is no connection yet whose address could be given, so the service's own address fills
    // the fields, with port 0.
    return {
      publishers: room.publishersFor(member),
      relayOuterIp: client.caller.serviceAddress,
      relayInnerIp: client.caller.serviceAddress,
      relayPort: 0,
      bakRelayIps: [],
      iceServer: this.grantRelay(member),
    };
  }

  resume(client: SignalClient, request: Pick<ReconnectRequest, "roomId" | "useStringRoomId">) {
    // A reconnect request brings no signature of its own; the one the socket was opened with is
    // checked again and may have expired since.
    this.checkSignature(client, client.caller.signature);
    this.checkOpen(client);
    const { userId } = client.caller;
    // Read before client.seat is overwritten below. Afterwards the earlier seat could no longer be
    // found and left.
    const { seat: earlier } = client;
    const seat = this.rooms.resume(client, nameOf(client, request), this.people.tinyIdOf(userId));
    if (!seat) throw new Refusal(AnswerCode.NOT_IN_ROOM, "The user is not in this room any more");
    // A socket holds one seat: nobody would ever leave another.
    if (earlier && earlier !== seat) this.leave(earlier);
    client.seat = seat;
    return {};
  }

  leave(seat: Seat): LeaveAnswer {
    this.rooms.leave(seat, PeerLeaveReason.LEFT);
    // Read after the leave, so the count is of the room as it stands without this member.
    return { others: seat.room.size };
  }

  /** The old connection goes with all that it carried; what others watch of the member goes on with the new one. */
  async rebuild(
    { name, room, member }: Seat,
    { ability }: RebuildConnectionRequest,
  ): Promise<RebuildConnectionAnswer> {
    // Remembered across the wait. If the user comes back over another socket meanwhile,
    // member.client differs afterwards; the new connection is then closed and the member's present
    // one is left alone. A member without a client is refused too, since two undefined values
    // would compare as equal.
    const { client } = member;
    const { connection, service, media } = await this.openConnection(member.userId, ability, name);
    if (!client || member.client !== client) {
      this.rooms.forwarding.close(connection);
      throw new Refusal(AnswerCode.NOT_IN_ROOM, "Another socket has taken over");
    }
    // Comes before the assignment, so the member still has the old connection number while its
    // media is dropped.
    room.dropMedia(member);
    member.sharedConnection = connection;
    return { ability: toServerAbility(media, service, room.codec) };
  }

  /** The connection stays; what it brought from the old room ends. */
  switchRoom(seat: Seat, client: SignalClient, request: SwitchRequest): object {
    this.checkSignature(client, request.userSig);
    const { member } = seat;
    // The connection, role and scene are read from the old member first, as the request carries
    // none of them and the new member needs all three.
    const connection = member.sharedConnection;
    const { role, isInLiveScene } = member;
    for (const publisher of member.subscriptions.keys()) {
      seat.room.endSubscription(member, publisher);
    }
    // Zero stands for no shared connection. The old member has to give up the number before enter
    // leaves the old room, so that leaving doesn't find a connection there that the new member
    // goes on using.
    member.sharedConnection = 0;
    const next = this.enter(
      client,
      {
        roomId: request.targetRoomId,
        useStringRoomId: request.useStringRoomId,
        userSig: request.userSig,
        qvmrRole: role,
        qvmrScene: isInLiveScene ? SceneNumber.LIVE : SceneNumber.RTC,
      },
      connection,
    );
    if (request.ability) agreeOnCodec(next, client, request.ability);
    this.showFirstPublishers(next, client, request.subscribe);
    // Comes after the client has been told which group of numbers belongs to which publisher.
    next.room.pushPublishers();
    return {};
  }

  /** The client has drawn numbers for them before it knows who they are. */
  private showFirstPublishers(
    { room, member }: Seat,
    client: SignalClient,
    groups: readonly DownlinkSsrcs[],
  ): void {
    const publishers = [...room.everybody].filter(
      (other) => other !== member && other.isPublishing,
    );
    // There are never more publishers shown than groups, so groups[groupIndex] exists. With 5
    // publishers and 3 groups the first 3 get indexes 0, 1 and 2; with 2 publishers the third
    // group stays unused.
    const shown = publishers.slice(0, groups.length);
    // Small video is off: a group has numbers for audio, big video and auxiliary video only.
    const wanted = { audio: true, bigVideo: true, smallVideo: false, auxVideo: true };
    shown.forEach((publisher, groupIndex) => {
      const connection = member.sharedConnection;
      room.subscribe(member, { publisher, connection, ssrcs: groups[groupIndex], wanted });
    });
    // Sent even if nobody publishes, with an empty list.
    client.push(SignalCommandCode.SEND_SWITCH_ROOM_SUBED_REQ, {
      userList: shown.map(({ userId, tinyId }, groupIndex) => ({
        userId,
        srcTinyId: tinyId,
        groupIndex,
      })),
    });
  }

  /**
   * The media is chosen first because the client's end is built from it. It is returned with the
   * connection so that callers describe the same choice in their answer.
   */
  private async openConnection(userId: string, ability: ClientAbility, roomName: string) {
    const media = chooseMedia(ability);
    const clientEnd = toClientEnd(userId, ability, media);
    const opened = await this.rooms.forwarding.open(clientEnd, roomName);
    return { ...opened, media };
  }

  /** Whoever has given up waiting may be in the room already, over another socket. */
  private checkOpen(client: SignalClient): void {
    if (!client.isOpen) throw new Refusal(AnswerCode.NOT_IN_ROOM, "The socket has closed");
  }

  /**
   * Owns the connection until the member has it. Whatever fails here, a closed socket included,
   * closes the connection before the error goes on; otherwise nobody would hold its number.
   */
  private enterWith(connection: number, client: SignalClient, request: Entry): Seat {
    try {
      this.checkOpen(client);
      return this.enter(client, request, connection);
    } catch (error) {
      this.rooms.forwarding.close(connection);
      throw error;
    }
  }

  private enter(client: SignalClient, request: Entry, connection = 0): Seat {
    const { userId } = client.caller;
    const room = nameOf(client, request);
    // Joining another room leaves the present one first. Joining the same room again does not, so
    // the others see no departure from here.
    if (client.seat && client.seat.name !== keyOf(room)) this.leave(client.seat);
    client.seat = this.rooms.enter(client, {
      room,
      userId,
      tinyId: this.people.tinyIdOf(userId),
      role: request.qvmrRole,
      scene: request.qvmrScene,
      connection,
    });
    return client.seat;
  }

  private grantRelay({ tinyId }: Member): RTCIceServer | undefined {
    // Without relay settings this is undefined, and clients get no relay.
    return this.relay && grantRelayAccess(this.relay, tinyId);
  }

  private checkSignature({ caller }: SignalClient, signature: string): void {
    // The user and the app come from the socket's caller, so a signature made for somebody else
    // doesn't fit. Only "expired" and "refused" stop the request.
    const { state } = this.people.checkSignature(signature, caller.userId, caller.appId);
    if (state === "expired") {
      throw new Refusal(AnswerCode.SIGNATURE_EXPIRED, "The signature has expired");
    }
    if (state === "refused") {
      throw new Refusal(AnswerCode.SIGNATURE_REFUSED, "The signature is not this user's");
    }
  }
}

/** With those who come by the door, the answer says it. */
function agreeOnCodec({ room, member }: Seat, client: SignalClient, ability: ClientAbility): void {
  const media = chooseMedia(ability);
  // The room turns before the codec is chosen, since chooseSentCodec reads room.codec.
  if (!canUseH264(media.video.decoders)) room.turnToVp8(member);
  const codec = chooseSentCodec(media, room.codec);
  client.push(SignalCommandCode.FALLBACK_CODEC, { codec });
}

function nameOf(
  { caller }: SignalClient,
  { roomId, useStringRoomId }: Pick<JoinRequest, "roomId" | "useStringRoomId">,
): RoomName {
  // App and kind of number belong to the name: room "7" given as text and room "7" given as a
  // number have different names, as do equal numbers in two apps.
  return { appId: caller.appId, roomId, isText: useStringRoomId };
}

/** The client only names these in its reports. */
function toRelayFields({ addresses: [{ ip, port }] }: ServiceEnd) {
  return { relayOuterIp: ip, relayInnerIp: ip, relayPort: port, bakRelayIps: [] };
}
