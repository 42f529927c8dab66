/*
 * Turns each command that arrives on a client's signal socket into one call on the rooms, the
 * entrances or the client's own connections, and returns what the client gets as its answer.
 * Requests pass a shape check first; most then need a seat, which the join and reconnect handlers
 * put on the client. Handlers keep nothing between calls: the seat leads to the room and the
 * member, and those carry the state. Commands come in two families, one for members with a single
 * shared connection and one for members with a connection per stream. A refusal is thrown, not
 * returned.
 */
import type { JsonRecord } from "#common";
import {
  AnswerCode,
  MEDIA_KINDS,
  SignalCommand,
  SignalCommandCode,
  UserRoleNumber,
  type NetworkTimeAnswer,
  type UserListAnswer,
  type WantedMedia,
} from "#media/protocol";
import { Refusal } from "../../requests/refusal.ts";
import type { Check } from "../../requests/request-checks.ts";
import { NOTHING_PUBLISHED, type Member } from "../rooms/member.ts";
import type { Seat } from "../rooms/rooms.ts";
import type { Entrances } from "./entrances.ts";
import { OwnConnections } from "./own-connections.ts";
import * as shapes from "./request-shapes.ts";
import type { CommandHandler, SignalClient } from "./signal-client.ts";

/**
 * What a handler returns is the answer, either directly or as a promise. Undefined means that no
 * answer goes out, as with quality reports and custom messages.
 */
type Handler = (client: SignalClient, data: JsonRecord) => unknown;

const NOTHING_WANTED: WantedMedia = NOTHING_PUBLISHED;

/** An answer without content. */
const DONE = {};

/**
 * Names the two request fields for each kind of media: the stream's own number first, then the
 * number of its retransmissions. With "as const" the names stay literal types, so a misspelt field
 * fails to compile where the request is read.
 */
const SSRC_FIELDS = {
  audio: ["audioSsrc", "audioRtxSsrc"],
  bigVideo: ["bigVideoSsrc", "bigVideoRtxSsrc"],
  smallVideo: ["smallVideoSsrc", "smallVideoRtxSsrc"],
  auxVideo: ["auxVideoSsrc", "auxVideoRtxSsrc"],
} as const;

/** Everything that a client can ask for on its signal socket. A handler that gives nothing sends no answer. */
export function createCommands(entrances: Entrances): CommandHandler {
  const { forwarding } = entrances.rooms;
  // One instance serves all clients. That works because it holds nothing but the rooms; connection
  // numbers live on the member and in subscriptions.
  const ownConnections = new OwnConnections(entrances.rooms);

  // A Map finds only what was put in, so a command named like a built-in object property, such as
  // "constructor", finds no handler and is refused below.
  const handlers = new Map<string, Handler>([
    [
      SignalCommand.JOIN_SHARED,
      checked(shapes.isSharedJoinRequest, (client, request) => entrances.join(client, request)),
    ],
    [
      SignalCommand.JOIN,
      checked(shapes.isJoinRequest, (client, request) =>
        entrances.joinWithoutConnection(client, request),
      ),
    ],
    [
      SignalCommand.SWITCH_ROOM,
      inRoom(shapes.isSwitchRequest, (seat, request, client) =>
        entrances.switchRoom(seat, client, request),
      ),
    ],
    [
      SignalCommand.RECONNECT,
      checked(shapes.isReconnectRequest, (client, request) => entrances.resume(client, request)),
    ],
    [SignalCommand.LEAVE, inRoom(shapes.isAnything, (seat) => entrances.leave(seat))],
    [
      SignalCommand.REBUILD_CONNECTION,
      inRoom(shapes.isRebuildRequest, (seat, request) => entrances.rebuild(seat, request)),
    ],
    [
      SignalCommand.GET_USER_LIST,
      inRoom(shapes.isAnything, ({ room }): UserListAnswer => ({ userList: room.users })),
    ],
    [
      SignalCommand.CHANGE_ROLE,
      inRoom(shapes.isRoleRequest, ({ room, member }, { role }) => {
        member.role = role;
        // Listeners may not publish, so a member who becomes one also loses what was published
        // until then. Going back to anchor publishes nothing by itself; the client has to publish
        // again.
        if (role === UserRoleNumber.AUDIENCE) room.setPublished(member, NOTHING_PUBLISHED);
        return DONE;
      }),
    ],
    [
      SignalCommand.UPDATE_NETWORK_TIME,
      inRoom(shapes.isAnything, (): NetworkTimeAnswer => {
        // One reading of the clock serves as both the receive and the send time, so the two never
        // differ in an answer. It goes out as text, in milliseconds.
        const now = String(Date.now());
        return { serverRecvTime: now, serverSendTime: now };
      }),
    ],
    [SignalCommand.QUALITY_REPORT, () => undefined],
    [SignalCommand.ABILITY_STATUS_REPORT, inRoom(shapes.isAnything, () => DONE)],
    [SignalCommand.UPDATE_CONSTRAINT_CONFIG, inRoom(shapes.isAnything, () => DONE)],

    [
      SignalCommand.PUBLISH_SHARED,
      inRoom(shapes.isSharedPublishRequest, ({ room, member }, request) => {
        // Has to come before the loop: a listener who is refused must not have fed any stream into
        // forwarding.
        refuseListener(member);
        for (const kind of MEDIA_KINDS) {
          const [ssrc, rtxSsrc] = SSRC_FIELDS[kind];
          // Zero passes the shape check and means that this kind isn't sent. With audioSsrc 1001
          // and the other main numbers 0, audio alone is fed, and the other kinds keep whatever
          // source they had.
          if (!request[ssrc]) continue;
          forwarding.feed({
            source: member.sources[kind],
            isPicture: kind !== "audio",
            connection: member.sharedConnection,
            ssrc: request[ssrc],
            rtxSsrc: request[rtxSsrc],
          });
        }
        // The streams are fed and the mute state is set by the time the room hears what is
        // published.
        room.setMuted(member, request.muteState);
        room.setPublished(member, request.state);
        return DONE;
      }),
    ],
    [
      SignalCommand.PUBLISH,
      inRoom(shapes.isPublishRequest, (seat, request) => {
        // Checked before the offer is read, so a refused listener opens no connection.
        refuseListener(seat.member);
        return ownConnections.publish(seat, request);
      }),
    ],
    [
      SignalCommand.PUBLISH_STATE_CHANGE,
      inRoom(shapes.isStateRequest, ({ room, member }, { state }) => {
        refuseListener(member);
        // Changes only what counts as published. The streams fed by an earlier publish command
        // stay as they are.
        room.setPublished(member, state);
        return DONE;
      }),
    ],
    [
      SignalCommand.UNPUBLISH,
      inRoom(shapes.isAnything, ({ room, member }) => {
        room.setPublished(member, NOTHING_PUBLISHED);
        return DONE;
      }),
    ],
    [
      SignalCommand.MUTE_UPLINK,
      inRoom(shapes.isMuteState, ({ room, member }, muteState) => {
        room.setMuted(member, muteState);
        return DONE;
      }),
    ],

    [
      SignalCommand.SUBSCRIBE_SHARED,
      inRoom(shapes.isSharedSubscribeRequest, ({ room, member }, request) => {
        // The search covers the member's own room alone, so nobody can watch a publisher in
        // another room by sending that number.
        const publisher = room.find(request.srcTinyId);
        if (!publisher) throw new Refusal(AnswerCode.BAD_REQUEST, "Nobody here has this number");
        const connection = member.sharedConnection;
        const wanted = readWanted(request);
        // The numbers come from the client here, since a shared connection is already agreed on;
        // for a connection per stream, OwnConnections draws them.
        room.subscribe(member, { publisher, connection, ssrcs: request.ssrc, wanted });
        return DONE;
      }),
    ],
    [
      SignalCommand.SUBSCRIBE,
      inRoom(shapes.isSubscribeRequest, (seat, request) =>
        ownConnections.subscribe(seat, request, readWanted(request)),
      ),
    ],
    [
      SignalCommand.SUBSCRIBE_CHANGE,
      inRoom(shapes.isSubscribeChangeRequest, (seat, request) =>
        changeWanted(seat, request.srcTinyId, readWanted(request)),
      ),
    ],
    [
      SignalCommand.UNSUBSCRIBE,
      inRoom(shapes.isUnsubscribeRequest, (seat, { srcTinyId }) => {
        const { room, member } = seat;
        const publisher = room.find(srcTinyId);
        // A connection for this one member alone has done its work.
        if (publisher && !member.sharedConnection) room.endSubscription(member, publisher);
        // Runs even if the publisher has left. No subscription is found then, and the client still
        // gets its normal empty answer.
        return changeWanted(seat, srcTinyId, NOTHING_WANTED);
      }),
    ],

    [
      SignalCommand.CUSTOM_MESSAGE,
      inRoom(shapes.isCustomMessage, ({ room, member }, { cmdId, streamSeq, msg, ordered }) => {
        refuseListener(member);
        // The sender's number is taken from the seat and not from the request, so a member can't
        // speak under another's number. The handler returns nothing, hence the sender gets no
        // answer.
        const { tinyId: srcTinyId } = member;
        const message = { srcTinyId, cmdId, streamSeq, msg, ordered };
        room.pushToOthers(member, SignalCommandCode.RECEIVE_CUSTOM_MSG, message);
      }),
    ],
  ]);

  return (client, command, data) => {
    const handler = handlers.get(command);
    // A handler's promise is passed on unawaited, so whoever calls this function must await it to
    // see late refusals.
    if (handler) return handler(client, data);
    // Nothing here relays or mixes, and nobody may think so.
    throw new Refusal(
      client.seat ? AnswerCode.UNKNOWN_COMMAND : AnswerCode.NOT_IN_ROOM,
      "The service doesn't know this command",
    );
  };
}

/**
 * Puts the shape check in front of a handler. Check is a type guard, so the handler receives typed
 * data and need not test the checked fields again.
 */
function checked<Request>(
  check: Check<Request>,
  handle: (client: SignalClient, request: Request) => unknown,
): Handler {
  return (client, data) => {
    if (!check(data)) throw new Refusal(AnswerCode.BAD_REQUEST, "A field is missing or wrong");
    return handle(client, data);
  };
}

function inRoom<Request>(
  check: Check<Request>,
  handle: (seat: Seat, request: Request, client: SignalClient) => unknown,
): Handler {
  // The shape is checked before the seat: a malformed request from a socket outside any room is
  // refused as a bad request, not as being in no room. The client comes last because few handlers
  // need it beside the seat.
  return checked(check, (client, request) => {
    if (!client.seat) throw new Refusal(AnswerCode.NOT_IN_ROOM, "This socket is in no room");
    return handle(client.seat, request, client);
  });
}

function refuseListener({ mayPublish }: Member): void {
  if (!mayPublish)
    throw new Refusal(AnswerCode.NOT_ALLOWED, "Listeners of a live room can't publish");
}

/** Whoever has left is watched by nobody any more: that is what the client wanted. */
function changeWanted({ room, member }: Seat, tinyId: string, wanted: WantedMedia): object {
  const publisher = room.find(tinyId);
  // Gives undefined both when the publisher has gone and when the member never watched them.
  // Either way nothing changes and the answer is the same.
  const subscription = publisher && member.subscriptions.get(publisher);
  if (subscription) room.changeWanted(member, subscription, wanted);
  return DONE;
}

/**
 * Copies just the four switches, so that the rest of a request, such as its session description,
 * doesn't end up in the subscription.
 */
function readWanted({ audio, bigVideo, smallVideo, auxVideo }: WantedMedia): WantedMedia {
  return { audio, bigVideo, smallVideo, auxVideo };
}
