import { createHash, randomBytes } from "node:crypto";
import { ErrorCode, KickType, PushCommand, type ForcedOfflineBody } from "#messaging/protocol";
import type { Database, Statement } from "../database/database.ts";
import type { Caller } from "./call.ts";
import { packetFrame, type OutgoingFrame } from "./frame.ts";
import type { Positions } from "./positions.ts";
import { RecentAnswers } from "./recent-answers.ts";

const KEY_BYTES = 32;

/** Clients that went away without a log-out, such as closed pages. The ones seen longest ago give way. */
const MAX_AWAY_INSTANCES = 10;

/** One list for all who aren't logged in: a message to a large group asks for many of them. */
const NO_INSTANCES: readonly Instance[] = [];

/** Codes that a client takes for the same kinds of kick-out. */
const KICK_CODES = {
  [KickType.OTHER_ACCOUNT_LOG_IN]: ErrorCode.KICKED_BY_OTHER_ACCOUNT_LOG_IN,
  [KickType.OTHER_DEVICE_LOG_IN]: ErrorCode.KICKED_BY_OTHER_DEVICE_LOG_IN,
  [KickType.ADMINISTRATION]: ErrorCode.KICKED_BY_ADMINISTRATION,
} as const;

/** What a log-in needs of the socket that it came in on. */
export interface Connection {
  send(frame: OutgoingFrame): void;
  close(): void;
}

/** One logged-in client of a user. It outlives its sockets and restarts of the service. */
export interface Instance extends Caller {
  readonly clientId: string;
  readonly platform: number;
  readonly keyHash: string;
  /** Seconds. The log-in ends with the signature that it was made with. */
  expiresAt: number;
  lastSeenAt: number;
  /** Once the log-in has ended, requests with its key are answered with this code. */
  endCode: number | null;
  /** The socket on which the client has logged in. Only there it expects pushes. */
  connection: Connection | undefined;
  /** The log-in is on its way to the disk, and the client waits for the answer. */
  isEntering: boolean;
  /** Kept pushes up to here were sent again at the last log-in. */
  resentPosition: number;
  readonly answers: RecentAnswers;
}

type StoredInstance = Omit<Instance, "connection" | "isEntering" | "resentPosition" | "answers">;

/** Knows who is logged in, with which clients and on which sockets. */
export class LogIns {
  private readonly instancesByKey = new Map<string, Instance>();
  private readonly instancesByUser = new Map<string, readonly Instance[]>();
  private readonly presenceListeners: ((userId: string) => void)[] = [];
  private readonly endListeners: ((instance: Instance) => void)[] = [];

  private readonly insertRow: Statement<{ id: number }>;
  private readonly updateRow: Statement;
  private readonly deleteRow: Statement;

  constructor(
    private readonly database: Database,
    private readonly positions: Positions,
  ) {
    this.insertRow = database.prepare(
      `INSERT INTO instances (user_id, client_id, platform, key_hash, expires_at, last_seen_at)
       VALUES (?, ?, ?, ?, ?, ?) RETURNING id`,
    );
    this.updateRow = database.prepare(
      "UPDATE instances SET expires_at = ?, last_seen_at = ?, end_code = ? WHERE id = ?",
    );
    this.deleteRow = database.prepare("DELETE FROM instances WHERE id = ?");
    this.load();
  }

  /** Calls back whenever a client of a user comes, goes or logs out. */
  onPresenceChange(listener: (userId: string) => void): void {
    this.presenceListeners.push(listener);
  }

  /** Calls back when a log-in has ended, so that nothing is kept for it. */
  onEnd(listener: (instance: Instance) => void): void {
    this.endListeners.push(listener);
  }

  /** Makes a new log-in for the client on this socket. Its session key is told here and stored nowhere. */
  create(
    client: { userId: string; clientId: string; platform: number; expiresAt: number },
    connection: Connection,
  ): { instance: Instance; key: string } {
    const key = randomBytes(KEY_BYTES).toString("base64url");
    const details = { ...client, keyHash: hash(key), lastSeenAt: this.positions.now() };
    const displaced = this.findDisplaced(client.userId, client.clientId);

    const { id } = this.database.change(() => {
      for (const { instanceId } of displaced) this.deleteRow.run(instanceId);
      return this.insertRow.get(
        details.userId,
        details.clientId,
        details.platform,
        details.keyHash,
        details.expiresAt,
        details.lastSeenAt,
      )!;
    });
    for (const instance of displaced) this.displace(instance, connection);

    const instance = this.add({ ...details, instanceId: id, endCode: null });
    instance.isEntering = true;
    this.database.whenSaved((failure) => {
      instance.isEntering = false;
      // The next log-in may get the same number, and with it all that is kept for this one.
      if (failure) this.forget(instance);
    });
    return { instance, key };
  }

  /** Answers ended and expired log-ins too. */
  findByKey(key: string): Instance | undefined {
    return this.instancesByKey.get(hash(key));
  }

  hasExpired(instance: Instance): boolean {
    return instance.expiresAt * 1000 <= Date.now();
  }

  /** The clients that a user is logged in with, connected or away. */
  instancesOf(userId: string): readonly Instance[] {
    const instances = this.allOf(userId);
    const isIn = (instance: Instance) => this.isIn(instance);
    return instances.every(isIn) ? instances : instances.filter(isIn);
  }

  /** The client has logged in on this socket, which takes the place of an older one. */
  connect(instance: Instance, connection: Connection): void {
    if (instance.connection !== connection) instance.connection?.close();
    instance.connection = connection;
    this.handleSeen(instance);
    this.tellPresence(instance.userId);
  }

  /** The socket is gone. A client that has moved to another one stays connected. */
  disconnect(instance: Instance, connection: Connection): void {
    if (instance.connection !== connection) return;

    instance.connection = undefined;
    this.handleSeen(instance);
    this.database.changeLater(() => this.save(instance));
    this.tellPresence(instance.userId);
  }

  handleSeen(instance: Instance): void {
    instance.lastSeenAt = this.positions.now();
  }

  /** Ends a log-in. The code must not look like a kick-out to a client that logged out by itself. */
  end(instance: Instance, code: number = ErrorCode.NOT_LOGGED_IN): void {
    instance.endCode = code;
    instance.connection = undefined;
    this.save(instance);
    for (const listener of this.endListeners) listener(instance);
    this.tellPresence(instance.userId);
  }

  /** Throws a user out everywhere. A client that is away, or whose line loses the notice, hears of it when it comes back. */
  kick(userId: string, type: KickType): void {
    for (const instance of this.instancesOf(userId)) {
      instance.connection?.send(forcedOfflineFrame(instance, type));
      this.end(instance, KICK_CODES[type]);
    }
  }

  /** Lets the session key run out now, as it does with its signature: the client logs in anew by itself. */
  expire(instance: Instance): void {
    instance.expiresAt = 0;
    this.save(instance);
  }

  /** Those whose log-in has ended as well. */
  private allOf(userId: string): readonly Instance[] {
    return this.instancesByUser.get(userId) ?? NO_INSTANCES;
  }

  /** One that is away and has expired can't come back. */
  private isIn(instance: Instance): boolean {
    const isHere = instance.connection !== undefined || !this.hasExpired(instance);
    return instance.endCode === null && isHere;
  }

  private tellPresence(userId: string): void {
    for (const listener of this.presenceListeners) listener(userId);
  }

  private save({ expiresAt, lastSeenAt, endCode, instanceId }: Instance): void {
    this.database.change(() => this.updateRow.run(expiresAt, lastSeenAt, endCode, instanceId));
  }

  private load(): void {
    const rows = this.database
      .prepare<StoredInstance>(
        `SELECT id AS instanceId, user_id AS userId, client_id AS clientId, platform, key_hash AS keyHash,
           expires_at AS expiresAt, last_seen_at AS lastSeenAt, end_code AS endCode FROM instances`,
      )
      .all();
    for (const row of rows) this.add(row);
  }

  private add(stored: StoredInstance): Instance {
    const instance: Instance = {
      ...stored,
      connection: undefined,
      isEntering: false,
      resentPosition: 0,
      answers: new RecentAnswers(),
    };
    this.instancesByKey.set(instance.keyHash, instance);

    this.instancesByUser.set(instance.userId, [...this.allOf(instance.userId), instance]);
    return instance;
  }

  /** What a new log-in of the same client replaces, what has expired, and what has been away longest. */
  private findDisplaced(userId: string, clientId: string): Instance[] {
    const ofUser = this.allOf(userId);
    const replaced = ofUser.filter(
      (instance) => instance.clientId === clientId || this.hasExpired(instance),
    );
    const away = ofUser
      .filter(({ connection, isEntering }) => !connection && !isEntering)
      .filter((instance) => !replaced.includes(instance))
      .sort((one, other) => other.lastSeenAt - one.lastSeenAt);
    return [...replaced, ...away.slice(MAX_AWAY_INSTANCES)];
  }

  /** Nobody can go on with a displaced log-in. A socket on which the same client logs in anew stays open. */
  private displace(instance: Instance, successor: Connection): void {
    this.forget(instance);
    if (instance.connection !== successor) instance.connection?.close();
    this.end(instance);
  }

  private forget(instance: Instance): void {
    this.instancesByKey.delete(instance.keyHash);
    const others = this.allOf(instance.userId).filter((other) => other !== instance);
    this.instancesByUser.set(instance.userId, others);
  }
}

function forcedOfflineFrame({ instanceId }: Instance, type: KickType): OutgoingFrame {
  const notice = { KickType: type, Instid: instanceId, NewInstInfo: {} };
  const body: ForcedOfflineBody = {
    EventArray: [{ C2cNotifyMsgArray: [{ KickoutMsgNotify: notice }] }],
  };
  return packetFrame(PushCommand.FORCED_OFFLINE, 0, body);
}

function hash(key: string): string {
  return createHash("sha256").update(key).digest("base64url");
}
