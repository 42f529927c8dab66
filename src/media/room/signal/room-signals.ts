/*
 * Ties a signal channel to one room: what the service pushes goes to the room's parts or out as a
 * room event, and the channel's state changes are told again in the room's own terms. Nothing here
 * takes the listeners off, so a second call for the same channel would handle each push twice.
 */
import { ConnectionState } from "../../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import type { Room } from "../room.ts";
import { SignalChannelEvent, SignalResponseEvent } from "./commands.ts";
import type { SignalChannel } from "./signal-channel.ts";

/** Leads what comes over the signal channel to the part of the room that it is for. */
export function connectSignals(room: Room, channel: SignalChannel): void {
  const { people } = room;
  channel.on(SignalResponseEvent.PEER_JOIN, ({ data }) => people.handleJoin(data.data));
  channel.on(SignalResponseEvent.PEER_LEAVE, ({ data }) => people.handleLeave(data.data));
  channel.on(SignalResponseEvent.UPDATE_REMOTE_MUTE_STAT, ({ data }) =>
    people.handlePublishers(data.data),
  );
  channel.on(SignalResponseEvent.CLIENT_BANNED, ({ data }) =>
    room.emit("banned", data.data.reason),
  );
  channel.on(SignalResponseEvent.FALLBACK_CODEC, ({ data }) =>
    room.singlePC?.switchVideoEncoder(data.data),
  );
  channel.on(SignalResponseEvent.PICTURE_LIMIT, ({ data }) =>
    room.uplinkConnection?.limitPicture(data.data),
  );
  channel.on(SignalResponseEvent.SEND_SWITCH_ROOM_SUBED_REQ, ({ data }) =>
    room.roomSwitch.handleSubscriptions(data.data),
  );

  // Kept apart from the channel's own previous state, which would say CONNECTING where the room
  // was told RECONNECTING.
  let prevState: ConnectionState = ConnectionState.DISCONNECTED;
  channel.on(SignalChannelEvent.STATE_CHANGED, (change) => {
    // The channel sets no RECONNECTING itself. A joined room that loses its socket hears
    // DISCONNECTED, RECONNECTING, CONNECTED.
    const isRestoring = room.isJoined && change.state === ConnectionState.CONNECTING;
    const state = isRestoring ? ConnectionState.RECONNECTING : change.state;
    const roomChange = { prevState, state };
    prevState = state;
    room.emit("signal-connection-state-changed", roomChange);
    innerEmitter.emit(INNER_EVENT.SIGNAL_CONNECTION_STATE_CHANGED, { room, ...roomChange });
  });
}
