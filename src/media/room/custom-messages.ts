/*
 * Carries raw bytes over the signal channel. What goes out is turned into base64 and numbered per
 * command. What comes in is matched to a user id, put in order per sender and command if it is
 * marked as ordered, and emitted as `message`. A message whose sender isn't known yet waits a
 * short time for that user's `peer-join`. An instance listens to both the channel and the room
 * until `close` is called.
 */
import { Emitter } from "#common";

import type { ScopedLogger } from "../base/reports/logger.ts";
import {
  SignalCommand,
  type CustomMessagePush,
  type CustomMessageRequest,
} from "../protocol/index.ts";
import type { RoomUser } from "../track/user-manager.ts";
import { MessageOrder } from "./message-order.ts";
import type { Room } from "./room.ts";
import { SignalResponseEvent, type SignalResponse } from "./signal/commands.ts";
import type { SignalChannel } from "./signal/signal-channel.ts";

export interface CustomMessage {
  userId: string;
  cmdId: number;
  seq: number;
  data: ArrayBuffer;
}

/**
 * The first number of a stream lies between 1 and this one: a random value of 0.5 gives 1 + 8191 =
 * 8192.
 */
const MAX_FIRST_SEQUENCE = 16_382;
const MAX_WAIT_FOR_SENDER_MS = 2000;

type MessageRoom = Pick<Room, "userId" | "tinyIdToUserIdMap" | "getLogger" | "on" | "off">;

/** Small messages of raw bytes between the people of a room, each stream in the order of its sending. */
export class CustomMessages extends Emitter<{ message: [message: CustomMessage] }> {
  /**
   * By command, the number that the next message will carry.
   */
  private readonly nextSequences = new Map<number, number>();
  /** By sender, then by command. */
  private readonly streams = new Map<string, Map<number, MessageOrder>>();
  private readonly log: ScopedLogger;

  constructor(
    private readonly room: MessageRoom,
    private readonly signalChannel: SignalChannel,
  ) {
    super();
    this.log = room.getLogger().createChild({ id: "cmm", userId: room.userId });
    signalChannel.on(SignalResponseEvent.RECEIVE_CUSTOM_MSG, this.handleFrame);
    room.on("peer-leave", this.handleLeave);
  }

  /** For a room that has another signal channel by now. */
  close(): void {
    this.signalChannel.off(SignalResponseEvent.RECEIVE_CUSTOM_MSG, this.handleFrame);
    this.room.off("peer-leave", this.handleLeave);
    // The ids are copied first because `handleLeave` deletes from the map.
    for (const userId of [...this.streams.keys()]) this.handleLeave(userId);
  }

  send({ cmdId, data }: { cmdId: number; data: ArrayBuffer }): void {
    // 0 would look like a stream that has not begun.
    const streamSeq =
      this.nextSequences.get(cmdId) ?? 1 + Math.floor(Math.random() * MAX_FIRST_SEQUENCE);
    // After a first message numbered 700, the next one with this command gets 701; other commands
    // count on their own.
    this.nextSequences.set(cmdId, streamSeq + 1);
    const request: CustomMessageRequest = {
      cmdId,
      msg: toBase64(data),
      ordered: true,
      reliable: true,
      streamSeq,
    };
    this.signalChannel.send(SignalCommand.CUSTOM_MESSAGE, request);
    this.log.debug("send custom msg:", request);
  }

  /**
   * An arrow function in a field keeps `this` and stays the same object, which `off` needs to find
   * the listener again.
   */
  private readonly handleFrame = ({ data: frame }: SignalResponse<"receive-custom-msg">): void => {
    const push = frame.data;
    const userId = this.room.tinyIdToUserIdMap.get(push.srcTinyId);
    if (userId === undefined) this.waitForSender(push);
    else this.receive(push, userId);
  };

  private readonly handleLeave = (userId: string): void => {
    for (const stream of this.streams.get(userId)?.values() ?? []) stream.end();
    // Somebody who comes back gets new streams, as their numbers may begin somewhere else.
    this.streams.delete(userId);
  };

  private waitForSender(push: CustomMessagePush): void {
    const { srcTinyId } = push;
    this.log.warn(`receive msg from unknown user, wait peer-join tinyId: ${srcTinyId}`);
    // Ends the timer and the listener together, so a message is taken in at most once. When the
    // time runs out first, it is dropped.
    const stopWaiting = () => {
      clearTimeout(timer);
      this.room.off("peer-join", handleJoin);
    };
    const handleJoin = ({ userId, tinyId }: RoomUser) => {
      if (tinyId !== srcTinyId) return;

      stopWaiting();
      this.receive(push, userId);
    };
    const timer = setTimeout(stopWaiting, MAX_WAIT_FOR_SENDER_MS);
    this.room.on("peer-join", handleJoin);
  }

  private receive({ cmdId, streamSeq, msg, ordered }: CustomMessagePush, userId: string): void {
    const message = { userId, cmdId, seq: streamSeq, data: fromBase64(msg) };
    if (ordered) this.findStream(userId, cmdId).add(message);
    else this.deliverMessage(message);
  }

  private findStream(userId: string, cmdId: number): MessageOrder {
    // Both levels of the map are created when the first ordered message needs them.
    const streams = this.streams.get(userId) ?? new Map<number, MessageOrder>();
    this.streams.set(userId, streams);
    const stream =
      streams.get(cmdId) ?? new MessageOrder((message) => this.deliverMessage(message), this.log);
    streams.set(cmdId, stream);
    return stream;
  }

  private deliverMessage(message: CustomMessage): void {
    const { data, ...description } = message;
    // The log gets the length in place of the bytes.
    this.log.debug("receive custom msg:", { ...description, length: data.byteLength });
    this.emit("message", message);
  }
}

function toBase64(data: ArrayBuffer): string {
  // Each byte becomes an argument of one call, which suits small data only. The bytes 72 and 105
  // make "Hi", and that becomes "SGk=".
  return btoa(String.fromCharCode(...new Uint8Array(data)));
}

function fromBase64(text: string): ArrayBuffer {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0)).buffer;
}
