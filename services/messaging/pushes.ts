import { PushCommand, PushEvent, type PushItem } from "#messaging/protocol";
import type { Database, Statement } from "../database/database.ts";
import type { Push } from "./call.ts";
import type { Deliveries } from "./deliveries.ts";
import { OutgoingFrame } from "./frame.ts";
import type { Instance, LogIns } from "./log-ins.ts";
import type { Positions } from "./positions.ts";

/** A client that leaves more unconfirmed has to log in anew, which brings it everything afresh. */
const MAX_KEPT_PUSHES = 1000;

/** `SessionData` names what a confirmation confirms: a one-to-one message or a kept push. */
const MESSAGE_MARK = "m";
const KEPT_MARK = "k";

/** Builds pushes and delivers them; what nothing else brings is kept until the client has confirmed it. */
export class Pushes {
  private lastFrame: { readonly item: PushItem; readonly frame: OutgoingFrame } | undefined;

  private readonly keep: Statement;
  private readonly readKept: Statement<{ position: number; item: string }>;
  private readonly removeKept: Statement;
  private readonly removeAllKept: Statement;

  constructor(
    private readonly database: Database,
    private readonly positions: Positions,
    private readonly logIns: LogIns,
    private readonly deliveries: Deliveries,
  ) {
    this.keep = database.prepare(
      "INSERT INTO kept_pushes (instance_id, position, item) VALUES (?, ?, ?)",
    );
    this.readKept = database.prepare(
      "SELECT position, item FROM kept_pushes WHERE instance_id = ? ORDER BY position",
    );
    this.removeKept = database.prepare(
      "DELETE FROM kept_pushes WHERE instance_id = ? AND position = ?",
    );
    this.removeAllKept = database.prepare("DELETE FROM kept_pushes WHERE instance_id = ?");
    logIns.onEnd((instance) => this.forgetKept(instance));
  }

  /** Tells news that no request has caused. */
  send(pushes: readonly Push[]): void {
    const deliver = this.prepare(pushes);
    this.database.whenSaved((failure) => {
      if (!failure) deliver();
    });
  }

  /** Stores what must not get lost. Call the answered function when everything is on disk and the answer has left. */
  prepare(pushes: readonly Push[]): () => void {
    const deliveries = pushes.map((push) => this.preparePush(push));
    return () => {
      for (const deliver of deliveries) deliver();
    };
  }

  /** Sends again what a client missed or has not confirmed. */
  resendKept(instance: Instance): void {
    this.database.doLaterChanges();
    const kept = this.readKept.all(instance.instanceId);
    instance.keptPushes = kept.length;
    instance.resentPosition = this.positions.newest();
    for (const { position, item } of kept) {
      instance.connection?.send(eventFrame(item, KEPT_MARK + position));
    }
  }

  handleConfirmed(instance: Instance, sessionData: string): void {
    const position = Number(sessionData.slice(1));
    if (!Number.isSafeInteger(position)) return;

    if (sessionData.startsWith(MESSAGE_MARK)) {
      this.deliveries.handleConfirmed(instance, position);
    } else if (sessionData.startsWith(KEPT_MARK)) {
      // After a crash a few come once more, which clients expect.
      this.database.changeLater(() => {
        if (this.removeKept.run(instance.instanceId, position).changes === 1) instance.keptPushes--;
      });
    }
  }

  private preparePush(push: Push): () => void {
    const receivers = this.receiversOf(push);
    if (receivers.length === 0) return () => {};
    const { item, position } = push;

    if (!isFetchedAfterReconnect(item)) return this.prepareKept(receivers, JSON.stringify(item));

    const frame = this.frameOf(item, position);
    return () => {
      for (const { connection } of receivers) connection?.send(frame);
    };
  }

  /** A message to a large group is written out once, not for each member. */
  private frameOf(item: PushItem, position: number | undefined): OutgoingFrame {
    if (this.lastFrame?.item !== item) {
      const sessionData = position === undefined ? "" : MESSAGE_MARK + position;
      this.lastFrame = { item, frame: eventFrame(JSON.stringify(item), sessionData) };
    }
    return this.lastFrame.frame;
  }

  private receiversOf({ userId, exceptInstanceId, onlyInstanceId }: Push): Instance[] {
    const receivers: Instance[] = [];
    for (const instance of this.logIns.instancesOf(userId)) {
      const { instanceId } = instance;
      if (instanceId === exceptInstanceId) continue;
      if (onlyInstanceId === undefined || instanceId === onlyInstanceId) receivers.push(instance);
    }
    return receivers;
  }

  private prepareKept(receivers: readonly Instance[], itemText: string): () => void {
    const position = this.database.change(() => {
      const next = this.positions.next();
      for (const instance of receivers) {
        this.keep.run(instance.instanceId, next, itemText);
        if (++instance.keptPushes > MAX_KEPT_PUSHES) this.giveUp(instance);
      }
      return next;
    });

    const frame = eventFrame(itemText, KEPT_MARK + position);
    return () => {
      for (const { connection, resentPosition } of receivers) {
        if (position > resentPosition) connection?.send(frame);
      }
    };
  }

  private forgetKept(instance: Instance): void {
    instance.keptPushes = 0;
    this.database.change(() => this.removeAllKept.run(instance.instanceId));
  }

  private giveUp(instance: Instance): void {
    this.forgetKept(instance);
    this.logIns.expire(instance);
  }
}

/**
 * After a lost connection the client asks for messages and mentions by itself, and is told who is online. Nothing
 * brings all other news.
 */
function isFetchedAfterReconnect(item: PushItem): boolean {
  if ("C2cMsgArray" in item || "GroupMsgArray" in item || "UserStatusList" in item) return true;
  if ("C2cNotifyMsgArray" in item) return "WithdrawC2cMsgNotify" in item.C2cNotifyMsgArray[0];
  return (
    "Event" in item &&
    item.Event !== PushEvent.GROUP_NOTICE &&
    item.Event !== PushEvent.DO_NOT_DISTURB
  );
}

/** With session data the client confirms that it got the push. */
function eventFrame(itemText: string, sessionData: string): OutgoingFrame {
  const needsConfirmation = sessionData ? 1 : 0;
  return new OutgoingFrame(
    `{"head":{"servcmd":"${PushCommand.EVENTS}","seq":0},"body":{"NeedAck":${needsConfirmation},` +
      `"SessionData":"${sessionData}","Flag":0,"EventArray":[${itemText}]}}`,
  );
}
