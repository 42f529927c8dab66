import { PushCommand, type PushItem } from "#messaging/protocol";
import type { Database } from "../database/database.ts";
import type { Push } from "./call.ts";
import type { Deliveries } from "./deliveries.ts";
import { keptFrame, MessageFrame, packetFrame, pushFrame, type OutgoingFrame } from "./frame.ts";
import { KeptPushes, type KeptItem } from "./kept-pushes.ts";
import type { Instance, LogIns } from "./log-ins.ts";
import type { Positions } from "./positions.ts";
import { isKept, subjectOf, subjectsOfOwnNews } from "./push-kinds.ts";

/** `SessionData` names what a confirmation confirms: a one-to-one message or a kept push. */
const MESSAGE_MARK = "m";
const KEPT_MARK = "k";

/** News for any number of receivers, stored and written out once. */
interface KeptNews extends KeptItem {
  readonly frame: OutgoingFrame;
}

/** News on their way to the clients of a user. */
interface Delivery {
  readonly receivers: readonly Instance[];
  readonly frame: OutgoingFrame;
  /** Of news that are kept: whoever has logged in since has them already. */
  readonly keptPosition?: number;
}

/** What leaves once all is on disk. Many requests wait for that together, so it holds on to no more than is sent. */
interface PreparedPushes {
  /** Nothing for whoever has no clients. */
  readonly deliveries: readonly (Delivery | undefined)[];
  readonly heard: readonly Push[];
}

/** Builds pushes and delivers them; what nothing else brings is kept until the client has confirmed it. */
export class Pushes {
  private lastFrame: { readonly item: Push["item"]; readonly frame: OutgoingFrame } | undefined;
  private readonly kept: KeptPushes;
  private readonly listeners = new Map<string, (item: PushItem) => void>();

  constructor(
    private readonly database: Database,
    private readonly positions: Positions,
    private readonly logIns: LogIns,
    private readonly deliveries: Deliveries,
  ) {
    this.kept = new KeptPushes(database);
    logIns.onEnd(({ instanceId }) => this.kept.forget(instanceId));
  }

  /** Tells the news of a user without clients to a part of the service, which answers for him. */
  listen(userId: string, handleNews: (item: PushItem) => void): void {
    this.listeners.set(userId, handleNews);
  }

  /** Tells news that no request has caused. */
  send(pushes: readonly Push[]): void {
    const prepared = this.prepare(pushes);
    this.database.whenSaved((failure) => {
      if (!failure) this.deliver(prepared);
    });
  }

  /** Stores what must not get lost. `deliver` the rest when everything is on disk and the answer has left. */
  prepare(pushes: readonly Push[]): PreparedPushes {
    const keptNews = new Map<PushItem, KeptNews>();
    return {
      deliveries: pushes.map((push) => this.preparePush(push, keptNews)),
      heard: pushes.filter(({ userId }) => this.listeners.has(userId)),
    };
  }

  deliver({ deliveries, heard }: PreparedPushes): void {
    for (const delivery of deliveries) if (delivery) sendTo(delivery);
    for (const { userId, item } of heard) {
      if (!("StreamID" in item)) this.listeners.get(userId)!(item);
    }
  }

  /**
   * Finds what a client has missed or not confirmed up to now. The answered function sends it again. What the client's own
   * next requests cause meanwhile follows on their answers.
   */
  findKept(instance: Instance): () => void {
    const kept = this.kept.all(instance.instanceId);
    const newest = this.positions.newest();
    return () => {
      instance.resentPosition = newest;
      for (const { position, item } of kept) {
        instance.connection?.send(keptFrame(item, KEPT_MARK + position));
      }
    };
  }

  /**
   * A client that asks once more for an answer has had the news that were kept for it. What the user's other clients have
   * changed since that answer is newer, and follows it again.
   */
  ownNewsSince(answered: number, { instanceId, userId }: Instance): OutgoingFrame[] {
    return subjectsOfOwnNews(userId)
      .flatMap((subject) => this.kept.about(instanceId, subject, answered))
      .toSorted((one, other) => one.position - other.position)
      .map(({ item }) => pushFrame(JSON.parse(item) as PushItem));
  }

  handleConfirmed(instance: Instance, sessionData: string): void {
    const position = Number(sessionData.slice(1));
    if (!Number.isSafeInteger(position)) return;

    if (sessionData.startsWith(MESSAGE_MARK)) {
      this.deliveries.handleConfirmed(instance, position);
    } else if (sessionData.startsWith(KEPT_MARK)) {
      this.kept.removeLater(instance.instanceId, position);
    }
  }

  private preparePush(push: Push, keptNews: Map<PushItem, KeptNews>): Delivery | undefined {
    const receivers = this.receiversOf(push);
    if (receivers.length === 0) return undefined;

    const { item, position } = push;
    const isMessage = position !== undefined;
    if (isMessage || "StreamID" in item || !isKept(item)) {
      return { receivers, frame: this.frameOf(item, position) };
    }
    const { frame, position: keptPosition } = this.keepFor(receivers, item, keptNews);
    return { receivers, frame, keptPosition };
  }

  /** A message to a large group is written out once, not for each member. */
  private frameOf(item: Push["item"], position: number | undefined): OutgoingFrame {
    if (this.lastFrame?.item !== item) {
      this.lastFrame = { item, frame: newFrame(item, position) };
    }
    return this.lastFrame.frame;
  }

  private receiversOf({ userId, exceptInstanceId, onlyInstanceId }: Push): readonly Instance[] {
    const instances = this.logIns.instancesOf(userId);
    if (exceptInstanceId === undefined && onlyInstanceId === undefined) return instances;
    return instances.filter(
      ({ instanceId }) =>
        instanceId !== exceptInstanceId && instanceId === (onlyInstanceId ?? instanceId),
    );
  }

  private keepFor(
    receivers: readonly Instance[],
    item: PushItem,
    keptNews: Map<PushItem, KeptNews>,
  ): KeptNews {
    const news = this.database.change(() => {
      const known = keptNews.get(item) ?? this.keep(item);
      for (const instance of receivers) {
        this.kept.add(instance.instanceId, known);
        this.endWhenTooMuch(instance);
      }
      return known;
    });
    keptNews.set(item, news);
    return news;
  }

  private keep(item: PushItem): KeptNews {
    const position = this.positions.next();
    const text = JSON.stringify(item);
    this.kept.addItem(position, text);
    return {
      position,
      length: text.length,
      subject: subjectOf(item),
      frame: keptFrame(text, KEPT_MARK + position),
    };
  }

  private endWhenTooMuch(instance: Instance): void {
    const { instanceId, connection } = instance;
    if (!this.kept.isTooMuch(instanceId, connection !== undefined)) return;

    this.kept.forget(instanceId);
    this.logIns.expire(instance);
  }
}

function sendTo({ receivers, frame, keptPosition = Infinity }: Delivery): void {
  for (const { connection, resentPosition } of receivers) {
    if (keptPosition > resentPosition) connection?.send(frame);
  }
}

function newFrame(item: Push["item"], position: number | undefined): OutgoingFrame {
  if ("StreamID" in item) return packetFrame(PushCommand.STREAM, 0, item);
  return position === undefined ? pushFrame(item) : new MessageFrame(item, MESSAGE_MARK + position);
}
