/*
 * Keeps texts that grow by numbered chunks, ties each to the message that carries it, and pushes
 * the new chunks to the clients that follow it. A stream is opened either by sending a message
 * that begins with one or by a command of its own, whose id a later message can then carry. Chunks
 * go into the database, while the followers are held in memory only. Each append checks the
 * writer, stores the chunks, completes the message if the stream has ended, and then tells the
 * followers. Followers confirm what they have, and the next push starts after that number.
 */
import {
  ElementType,
  ErrorCode,
  type MessageElement,
  type SendMessageAnswer,
  type SendStreamAnswer,
  type StreamBody,
  type StreamChunk,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversations } from "../conversations/conversations.ts";
import type { TalkPermissions } from "../friends/talk-permissions.ts";
import { demand, refuseMuted } from "../groups/group-rights.ts";
import type { Groups } from "../groups/groups.ts";
import type { LogIns } from "../log-ins.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isId,
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isText,
  isWholeNumber,
  type Check,
} from "../../requests/request-checks.ts";
import type { Profiles } from "../users/profiles.ts";
import { GROUP_SEND_FIELDS, type GroupMessages } from "./group-messages.ts";
import { ONE_TO_ONE_SEND_FIELDS, type OneToOneMessages } from "./one-to-one.ts";
import type { StoredMessages } from "./stored-messages.ts";

/** Of all the text of a stream. */
const MAX_STREAM_LENGTH = 256 * 1024;
/**
 * A stream may have exactly this many chunks; one more is refused. Chunks that take text back
 * count too.
 */
const MAX_STREAM_PIECES = 4000;

/**
 * The EventType of a chunk that takes back everything written up to and including itself.
 */
const REVOKED = 1;

/**
 * What a client may put into the first element of a message. Without an id a new stream is opened,
 * and without chunks the stream is only attached to the message.
 */
interface StreamContent {
  readonly StreamMsgID?: string;
  readonly CompatibleText?: string;
  readonly Chunks?: StreamChunk[];
}

/**
 * A row of the streams table. Both receiver and groupId are null until a message carries the
 * stream; after that one of them is set, depending on the kind of message.
 */
interface Stream {
  readonly id: string;
  readonly owner: string;
  /** Who may read it, known as soon as a message carries the stream: the peer, or the members of a group. */
  readonly receiver: string | null;
  readonly groupId: string | null;
  /** Position of that message. */
  readonly message: number | null;
}

/**
 * What send needs to know once the message is out, whether it went to a peer or to a group: the
 * chat to find it in, and who may read the stream.
 */
interface SentMessage extends Pick<Stream, "receiver" | "groupId"> {
  readonly answer: SendMessageAnswer;
  readonly chat: number;
}

/**
 * A chunk as the database returns it, with 0 and 1 in place of booleans.
 */
interface Chunk {
  readonly number: number;
  readonly isRevoked: 0 | 1;
  readonly markdown: string;
  readonly isLast: 0 | 1;
}

/** Of all that is there. */
interface Extent {
  readonly count: number;
  /**
   * Each chunk counts 16 more than its text, so that many empty chunks also use up the limit.
   * "Hel" and "lo" make 19 + 18 = 37.
   */
  readonly length: number;
  /** The number with which the stream ends, once its writer has said so. */
  readonly end: number | null;
}

/** A client that is told of every new chunk. */
interface Follower {
  readonly userId: string;
  /** The client has everything up to here. */
  acknowledged: number;
}

const isBoolean: Check<boolean> = (value): value is boolean => typeof value === "boolean";

/**
 * EventType may be missing, 0 or "data" for ordinary text; only REVOKED is treated differently
 * when the chunk is stored.
 */
const isChunkList = isListOf(
  isRecordOf<StreamChunk>({
    EventType: isOptional(isOneOf<number | string>(0, REVOKED, "data")),
    Index: isWholeNumber,
    Markdown: isText,
    IsLast: isOptional(isBoolean),
  }),
);
const isStreamContent = isRecordOf<StreamContent>({
  StreamMsgID: isOptional(isText),
  CompatibleText: isOptional(isText),
  Chunks: isOptional(isChunkList),
});

/** Texts that their senders write piece by piece, such as the answer of a robot. */
export class Streams implements Topic {
  readonly commands = [
    command("stream_msg.send_c2c_stream_msg", ONE_TO_ONE_SEND_FIELDS, (request, call) => {
      const { conversations, oneToOneMessages } = this.services;
      const { MsgClientTime: clientTime, MsgRandom: random, To_Account: receiver } = request;
      // The callback gets a body that holds only the reference to the stream, and it replaces the
      // client's body in the request. The chunks themselves thus don't go into the message.
      return this.send(request.MsgBody, { clientTime, random }, call, (MsgBody) => {
        const answer = oneToOneMessages.send({ ...request, MsgBody }, call);
        const { chat } = conversations.withPeer(call.userId, receiver);
        return { answer, chat, receiver, groupId: null };
      });
    }),
    command("stream_msg.send_group_stream_msg", GROUP_SEND_FIELDS, (request, call) => {
      const { conversations, groupMessages } = this.services;
      const { MsgClientTime: clientTime, Random: random } = request;
      return this.send(request.MsgBody, { clientTime, random }, call, (MsgBody) => {
        const answer = groupMessages.send({ ...request, MsgBody }, call);
        // A message to a topic belongs to the topic's own conversation, so the topic takes the
        // place of the group here and in the later checks of membership.
        const groupId = request.TopicId ?? request.GroupId;
        const { chat } = conversations.withGroup(call.userId, groupId);
        return { answer, chat, receiver: null, groupId };
      });
    }),

    command("StreamMsg.CreateStreamHttp", { Chunks: isChunkList }, ({ Chunks }, { userId }) => {
      // There is no message to name this stream after, so its id is random, and a repeated request
      // opens another stream. Until a message carries it, only its owner can read it.
      const id = crypto.randomUUID();
      this.insert.run(id, userId);
      this.add(id, Chunks);
      return { StreamMsgID: id };
    }),
    command(
      "StreamMsg.AppendStreamHttp",
      { StreamMsgID: isId, Chunks: isChunkList },
      ({ StreamMsgID, Chunks }, call) => {
        // The order matters: nothing is stored before the writer is known to own the stream and to
        // be still allowed to write, and followers are told only after the chunks are stored,
        // because the news is read back from the database.
        const stream = this.findOwn(StreamMsgID, call.userId);
        this.refuseSilenced(stream);
        this.add(stream.id, Chunks);
        this.finish(stream.id, stream.message);
        this.tellFollowers(stream, call);
        return {};
      },
    ),

    command(
      "StreamMsg.GetStreamHttp",
      { StreamMsgID: isId, AckIndex: isWholeNumber },
      ({ StreamMsgID, AckIndex }, call) => {
        const stream = this.read.get(StreamMsgID);
        // A stream that doesn't exist and one that the user may not read give the same refusal, so
        // the answer doesn't reveal which it is.
        if (!stream || !this.canRead(stream, call.userId)) {
          throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
        }
        const follower = { userId: call.userId, acknowledged: AckIndex };
        const followers = this.followers.get(stream.id) ?? new Map<number, Follower>();
        // Asking again from the same client replaces its earlier entry, so the new AckIndex counts
        // and the client isn't told twice.
        this.followers.set(stream.id, followers.set(call.instanceId, follower));
        // Only the client that asked is sent what is already there; the others have been told of
        // it by the appends.
        this.tellFollowers(stream, call, call.instanceId);
        return {};
      },
      { accountsNameMessage: true },
    ),
    command(
      "StreamMsg.AckHttp",
      { StreamMsgID: isId, AckIndex: isWholeNumber },
      ({ StreamMsgID, AckIndex }, { instanceId }) => {
        const follower = this.followers.get(StreamMsgID)?.get(instanceId);
        // This only moves the point from which the next push starts. A client that isn't
        // following, for example because the stream has ended, gets the same empty answer.
        if (follower) follower.acknowledged = AckIndex;
        return {};
      },
    ),
  ];

  /** By stream and client. Whoever comes back asks again, so that nothing of this has to be kept. */
  private readonly followers = new Map<string, Map<number, Follower>>();
  private readonly insert: Statement;
  private readonly address: Statement;
  private readonly read: Statement<Stream>;
  private readonly insertChunk: Statement;
  private readonly readChunks: Statement<Chunk>;
  private readonly readExtent: Statement<Extent>;

  constructor(
    private readonly services: {
      readonly database: Database;
      readonly profiles: Profiles;
      readonly permissions: TalkPermissions;
      readonly groups: Groups;
      readonly conversations: Conversations;
      readonly messages: StoredMessages;
      readonly oneToOneMessages: OneToOneMessages;
      readonly groupMessages: GroupMessages;
      readonly logIns: LogIns;
    },
  ) {
    const { database, logIns } = services;
    // Opening a stream whose id exists leaves the row and its owner as they are, which is what a
    // message sent again needs.
    this.insert = database.prepare("INSERT OR IGNORE INTO streams (id, owner) VALUES (?, ?)");
    this.address = database.prepare(
      "UPDATE streams SET receiver = ?, group_id = ?, message = ? WHERE id = ?",
    );
    this.read = database.prepare(
      "SELECT id, owner, receiver, group_id AS groupId, message FROM streams WHERE id = ?",
    );
    // A chunk whose number is taken is skipped, so the first text stays even if a repetition
    // differs.
    this.insertChunk = database.prepare(
      `INSERT OR IGNORE INTO stream_chunks (stream, number, is_revoked, markdown, is_last)
       VALUES (?, ?, ?, ?, ?)`,
    );
    // The number given is excluded: 0 reads from chunk 1 on, and 2 reads from chunk 3 on.
    this.readChunks = database.prepare(
      `SELECT number, is_revoked AS isRevoked, markdown, is_last AS isLast FROM stream_chunks
       WHERE stream = ? AND number > ? ORDER BY number`,
    );
    // For a stream without chunks this still gives one row, with count and length 0 and end null.
    // The minimum passes over NULL, so end is the lowest number marked as last.
    this.readExtent = database.prepare(
      `SELECT count(*) AS count, total(length(markdown) + 16) AS length, min(iif(is_last, number, NULL)) AS end
       FROM stream_chunks WHERE stream = ?`,
    );
    // A client that is gone would otherwise stay in the map of each unfinished stream and be
    // pushed to with every append.
    logIns.onEnd(({ instanceId }) => {
      for (const followers of this.followers.values()) followers.delete(instanceId);
    });
  }
  /**
   * Stores the chunks, sends a message that refers to the stream, and then records on the stream
   * where that message is. Only the first element of the body is used. The kind of message is left
   * to sendMessage, which reports the chat and the readers.
   */
  private send(
    [element]: readonly MessageElement[],
    identity: { readonly clientTime: number; readonly random: number },
    call: Call,
    sendMessage: (body: MessageElement[]) => SentMessage,
  ): SendStreamAnswer {
    const { MsgType, MsgContent: content } = element;
    if (MsgType !== ElementType.MSG_STREAM || !isStreamContent(content)) {
      throw new Refusal(ErrorCode.BAD_REQUEST, "The message has to begin with a stream");
    }

    // An empty id counts as none, hence the || here.
    const id = content.StreamMsgID || this.open(identity, call.userId);
    const { message: earlierMessage } = this.findOwn(id, call.userId);
    // This comes before sending, so a stream that is too long is refused before sendMessage is
    // called.
    this.add(id, content.Chunks ?? []);
    const { CompatibleText } = content;
    const { answer, chat, receiver, groupId } = sendMessage([
      { MsgType, MsgContent: { StreamMsgID: id, CompatibleText } },
    ]);

    // The message is looked up by sender, chat, time and random number. If none is found, the
    // position is null and the stream stays without a message to complete.
    const stored = this.services.messages.findSame({ ...identity, chat, sender: call.userId });
    const message = stored?.position ?? null;
    // A stream belongs to one message. Sending the same message again finds the same position and
    // passes, while a second message with this stream is refused.
    demand(earlierMessage === null || earlierMessage === message);
    this.address.run(receiver, groupId, message, id);
    this.finish(id, message);
    return { ...answer, StreamMsgID: id };
  }

  /** Named after the message: if that is sent again, it gets the same stream. */
  private open(
    { clientTime, random }: { readonly clientTime: number; readonly random: number },
    userId: string,
  ): string {
    // With the time 1700000000 and the random number 2, the id is the sender's tinyId followed by
    // -1700000000-2. The sender is part of it because two users may choose the same time and
    // number.
    const id = `${this.services.profiles.senderOf(userId).tinyId}-${clientTime}-${random}`;
    this.insert.run(id, userId);
    return id;
  }

  /**
   * Every change to an existing stream goes through here. A missing stream has no owner to
   * compare, so it is refused in the same way as somebody else's.
   */
  private findOwn(id: string, userId: string): Stream {
    const stream = this.read.get(id);
    if (stream?.owner !== userId) throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
    return stream;
  }

  /** Whoever may no longer write a message may not go on with one either. */
  private refuseSilenced({ owner, receiver, groupId }: Stream): void {
    const { permissions, groups } = this.services;
    // A stream that no message carries yet has neither receiver nor group, and nothing is checked
    // for it.
    if (receiver !== null) permissions.checkMessage(owner, receiver);
    if (groupId === null) return;

    const { group, member } = groups.enter(groupId, owner);
    refuseMuted(group, member);
  }

  /** Those that are there already came again because their answer was lost. */
  private add(id: string, chunks: readonly StreamChunk[]): void {
    const { end } = this.readExtent.get(id)!;
    // After the end, chunks up to the last number are still taken, so that repetitions pass. With
    // an end of 3, Index 3 is accepted and 4 is refused.
    demand(end === null || chunks.every(({ Index }) => Index <= end));
    for (const { EventType, Index, Markdown, IsLast } of chunks) {
      this.insertChunk.run(id, Index, EventType === REVOKED ? 1 : 0, Markdown, IsLast ? 1 : 0);
    }
    // Measured after the inserts, because only then is it known which chunks were new; adding up
    // the request would count repetitions twice.
    const { count, length } = this.readExtent.get(id)!;
    if (count > MAX_STREAM_PIECES || length > MAX_STREAM_LENGTH) {
      throw new Refusal(ErrorCode.MESSAGE_TOO_LONG);
    }
  }

  /** Clients fetch the chunks of a message without text, so it gets its text when nothing more comes. */
  private finish(id: string, message: number | null): void {
    // The message and the end can come in either order, so both send and append call this, and the
    // call that finds both completes the text. A missing chunk that arrives after the last one
    // causes the text to be put together again.
    if (message === null || this.readExtent.get(id)!.end === null) return;

    const chunks = this.readChunks.all(id, 0);
    // The text starts after the last chunk that takes something back. With "Wrong", a revoking
    // chunk and "Right", that chunk has index 1, so the slice starts at 2 and gives "Right".
    // Without one, findLastIndex gives -1 and the slice starts at 0.
    const start = chunks.findLastIndex(({ isRevoked }) => isRevoked) + 1;
    const text = chunks.slice(start).map(({ markdown }) => markdown);
    this.services.messages.completeStream(message, text.join(""));
  }

  /**
   * The owner may read at once. Anyone else has to be the receiver or a member of the group, have
   * the conversation, and still find the message there unrevoked.
   */
  private canRead({ owner, receiver, groupId, message }: Stream, userId: string): boolean {
    const { groups, conversations, messages } = this.services;
    if (owner === userId) return true;
    // Before a message carries the stream both fields are null, and the comparison with receiver
    // turns everyone away.
    if (groupId === null ? receiver !== userId : !groups.memberOf(groupId, userId)) {
      return false;
    }
    const conversation =
      groupId === null
        ? conversations.findWithPeer(userId, owner)
        : conversations.withGroup(userId, groupId);
    if (!conversation || message === null) return conversation !== undefined;

    // Asks for the one message just before message + 1. If this one is missing from the user's
    // conversation, an earlier one or none comes back, and the position doesn't match.
    const [newest] = messages.older(conversation, message + 1, 1).messages;
    return newest?.position === message && newest.revokedPosition === null;
  }

  /** A client passes over news that do not follow on what it has, so each gets all since its last confirmation. */
  private tellFollowers(stream: Stream, call: Call, onlyInstanceId?: number): void {
    const { id } = stream;
    // Most have confirmed the same.
    const newsAfter = new Map<number, StreamBody>();
    for (const [instanceId, { userId, acknowledged }] of this.followers.get(id) ?? []) {
      // Without onlyInstanceId each client is compared with itself, so none is skipped.
      if ((onlyInstanceId ?? instanceId) !== instanceId) continue;

      const item = newsAfter.get(acknowledged) ?? this.newsOf(id, acknowledged);
      newsAfter.set(acknowledged, item);
      // Meanwhile the reader may have left the group, or the message may have been taken back.
      if (item.Chunks.length === 0 || !this.canRead(stream, userId)) continue;
      // The push is meant for this one client, since other clients of the same user may have
      // confirmed a different number. Sending doesn't change acknowledged; only the client's own
      // confirmation does.
      call.pushes.push({ userId, onlyInstanceId: instanceId, item });
    }
    // Nothing new can follow the end, so the followers are dropped. A client that missed the last
    // push can still ask again and gets the chunks from the database.
    if (this.readExtent.get(id)!.end !== null) this.followers.delete(id);
  }

  /**
   * Builds the push from the stored chunks, so EventType comes out as 0 or 1 even where the writer
   * sent "data".
   */
  private newsOf(id: string, acknowledged: number): StreamBody {
    const Chunks = this.readChunks
      .all(id, acknowledged)
      .map(({ number, isRevoked, markdown, isLast }) => ({
        EventType: isRevoked,
        Index: number,
        Markdown: markdown,
        IsLast: isLast === 1,
      }));
    return { StreamID: id, Chunks };
  }
}
