/*
 * Works out from the open connections who is online and pushes changes to the instances that
 * subscribed to a user. LogIns reports changes of presence; coming back is told at once, a lost
 * connection only if it lasts. The map of what was told last holds this together: it decides
 * whether there is news, and questions are answered from it too, so that both agree. Subscriptions
 * are rows in the database that belong to an instance and outlast its connection.
 */
import {
  ErrorCode,
  MAX_ASKED_STATUSES,
  MAX_SUBSCRIBED_USERS,
  UserStatus,
  type StatusError,
  type StatusPush,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call, Caller, Push } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import { errorText } from "../../requests/error-texts.ts";
import type { LogIns } from "../log-ins.ts";
import type { Pushes } from "../pushes.ts";
import { isId, isListOf, isOneOf, isOptional, isShortText } from "../../requests/request-checks.ts";
import type { Profiles } from "./profiles.ts";
import { setTimeout } from "../../unattended.ts";

/** Most lost connections are back before anybody has to hear of them. */
const OFFLINE_DELAY_MS = 5000;

/** Knows who is online and tells those who want to know. */
export class OnlineStatus implements Topic {
  readonly commands = [
    command("im_open_status.wshello", {}, () => ({})),

    command(
      "im_open_status.ws_set_custom_status",
      { CustomStatus: isShortText },
      ({ CustomStatus }, call) => {
        this.setCustomStatus(CustomStatus, call);
        return {};
      },
    ),

    command(
      "im_open_status.ws_get_user_status",
      { To_Account: isListOf(isId, MAX_ASKED_STATUSES) },
      ({ To_Account: userIds }) => ({
        UserStatusList: userIds
          .filter((userId) => this.profiles.briefOf(userId))
          .map((userId) => ({
            To_Account: userId,
            Status: this.statusOf(userId),
            CustomStatus: this.encodedCustomStatusOf(userId),
            Detail: this.platformsOf(userId).map((platform) => ({
              Platform: platform,
              Status: "Online" as const,
            })),
          })),
        ErrorList: this.errorsOfUnknown(userIds),
      }),
    ),

    command(
      "im_open_status.ws_status_subscribe",
      { To_Account: isListOf(isId, MAX_SUBSCRIBED_USERS) },
      ({ To_Account: userIds }, { instanceId }) => {
        for (const userId of userIds) {
          // Unknown users are skipped here and named in the error list, while the known ones of
          // the same request still count.
          if (this.profiles.briefOf(userId)) this.insertSubscription.run(instanceId, userId);
        }
        return { ErrorList: this.errorsOfUnknown(userIds) };
      },
    ),

    command(
      "im_open_status.ws_status_unsubscribe",
      { To_Account: isOptional(isListOf(isId)), UnsubscribeAll: isOptional(isOneOf(0, 1)) },
      ({ To_Account: userIds = [], UnsubscribeAll: isAll }, { instanceId }) => {
        if (isAll) this.deleteAllSubscriptions.run(instanceId);
        for (const userId of userIds) this.deleteSubscription.run(instanceId, userId);
        // Unsubscribing from somebody who is unknown or wasn't followed is no error.
        return { ErrorList: [] };
      },
    ),
  ];

  /** What subscribers were told last. */
  private readonly toldStatus = new Map<string, UserStatus>();
  /** By the user whose status may have changed, or the instance that may have missed something. */
  private readonly delays = new Map<string | number, NodeJS.Timeout>();

  private readonly readCustomStatus: Statement<{ text: string }>;
  private readonly updateCustomStatus: Statement;
  private readonly insertSubscription: Statement;
  private readonly deleteSubscription: Statement;
  private readonly deleteAllSubscriptions: Statement;
  private readonly readSubscriptions: Statement<{ userId: string }>;
  private readonly readSubscribers: Statement<{ userId: string; instanceId: number }>;

  constructor(
    database: Database,
    private readonly profiles: Profiles,
    private readonly logIns: LogIns,
    private readonly pushes: Pushes,
  ) {
    this.readCustomStatus = database.prepare(
      "SELECT custom_status AS text FROM users WHERE user_id = ?",
    );
    this.updateCustomStatus = database.prepare(
      "UPDATE users SET custom_status = ? WHERE user_id = ?",
    );
    this.insertSubscription = database.prepare(
      "INSERT OR IGNORE INTO status_subscriptions (instance_id, user_id) VALUES (?, ?)",
    );
    this.deleteSubscription = database.prepare(
      "DELETE FROM status_subscriptions WHERE instance_id = ? AND user_id = ?",
    );
    this.deleteAllSubscriptions = database.prepare(
      "DELETE FROM status_subscriptions WHERE instance_id = ?",
    );
    this.readSubscriptions = database.prepare(
      "SELECT user_id AS userId FROM status_subscriptions WHERE instance_id = ?",
    );
    // Answers instances and not just users, because one log-in of a user may follow somebody whom
    // another doesn't.
    this.readSubscribers = database.prepare(
      `SELECT i.user_id AS userId, i.id AS instanceId
       FROM status_subscriptions s JOIN instances i ON i.id = s.instance_id WHERE s.user_id = ?`,
    );

    logIns.onPresenceChange((userId) => this.handlePresenceChange(userId));
    // A lost connection leaves the subscriptions in place, since handleLogIn needs them when the
    // client is back. They go when the instance ends.
    logIns.onEnd(({ instanceId }) =>
      database.change(() => this.deleteAllSubscriptions.run(instanceId)),
    );
  }

  /** Call it within a change. */
  setCustomStatus(text: string, call: Call): void {
    this.updateCustomStatus.run(text, call.userId);
    // Comes after the update, as newsOf reads the text from the database again. The pushes are
    // handed to the call instead of being sent from here.
    call.pushes.push(...this.pushesAbout(call.userId));
  }

  /** Base64 of UTF-8, as in everything that the service sends. */
  encodedCustomStatusOf(userId: string): string {
    // A missing user or text gives "", which is "" in Base64 as well.
    return Buffer.from(this.readCustomStatus.get(userId)?.text ?? "").toString("base64");
  }

  /** A client that was away doesn't ask who came and went. By the time it is told, others have come back as well. */
  handleLogIn({ userId, instanceId }: Caller): void {
    const followed = this.readSubscriptions.all(instanceId);
    if (followed.length === 0) return;

    // The list of users is taken now, but the status of each when the delay is over. The news goes
    // to this instance alone, as the subscriptions are its own.
    this.doLater(instanceId, () =>
      this.pushes.send(
        followed.map((user) => ({
          userId,
          onlyInstanceId: instanceId,
          item: this.newsOf(user.userId),
        })),
      ),
    );
  }

  /** For users who are always there, and have no clients. */
  keepOnline(userId: string): void {
    // Without this entry such a user would count as not logged in, having no instances.
    this.toldStatus.set(userId, UserStatus.USER_STATUS_ONLINE);
  }

  /** Tells nothing any more. */
  stop(): void {
    for (const delay of this.delays.values()) clearTimeout(delay);
  }

  private handlePresenceChange(userId: string): void {
    const isAway = this.presentStatusOf(userId) === UserStatus.USER_STATUS_OFFLINE;
    // The delay needn't be cancelled for somebody who is back in time: when it ends, the status is
    // online, as it was told before, and tellChange stays silent.
    if (isAway) this.doLater(userId, () => this.tellChange(userId));
    else this.tellChange(userId);
  }

  /**
   * A new delay for the same key replaces the one before. If a connection is lost at 0 seconds,
   * back at 2 and lost again at 4, the work is done at 9. Numbers and texts are different keys in
   * a Map, so instance 7 and a user "7" don't get in each other's way.
   */
  private doLater(key: string | number, work: () => void): void {
    clearTimeout(this.delays.get(key));
    const delay = setTimeout(() => {
      this.delays.delete(key);
      work();
    }, OFFLINE_DELAY_MS);
    this.delays.set(key, delay);
  }

  private tellChange(userId: string): void {
    const status = this.presentStatusOf(userId);
    if (this.toldStatus.get(userId) === status) return;

    // Has to come before pushesAbout, which asks statusOf and would otherwise get the old status
    // from this map.
    this.toldStatus.set(userId, status);
    this.pushes.send(this.pushesAbout(userId));
  }

  /** The same answer that subscribers got, also in the seconds after a lost connection. */
  isOnline(userId: string): boolean {
    return this.statusOf(userId) === UserStatus.USER_STATUS_ONLINE;
  }

  /**
   * While a lost connection waits for its delay, this still answers what was told before. Users of
   * whom nothing was told yet get their present status.
   */
  private statusOf(userId: string): UserStatus {
    return this.toldStatus.get(userId) ?? this.presentStatusOf(userId);
  }

  /**
   * Having no instances is a status of its own, which is told without delay. Instances of which
   * none has a connection mean offline, which has to wait.
   */
  private presentStatusOf(userId: string): UserStatus {
    const instances = [...this.logIns.instancesOf(userId)];
    if (instances.length === 0) return UserStatus.USER_STATUS_UNLOGINED;
    return instances.some((instance) => instance.connection)
      ? UserStatus.USER_STATUS_ONLINE
      : UserStatus.USER_STATUS_OFFLINE;
  }

  /**
   * Looks at the connections of this moment and not at what was told last.
   */
  private platformsOf(userId: string): string[] {
    const connected = [...this.logIns.instancesOf(userId)].some(({ connection }) => connection);
    return connected ? ["Web"] : [];
  }

  /**
   * The subscribers share one item, which is built once, and not at all if there are none.
   */
  private pushesAbout(userId: string): Push[] {
    const subscribers = this.readSubscribers.all(userId);
    if (subscribers.length === 0) return [];

    const item = this.newsOf(userId);
    return subscribers.map((subscriber) => ({
      userId: subscriber.userId,
      onlyInstanceId: subscriber.instanceId,
      item,
    }));
  }

  private newsOf(userId: string): StatusPush {
    return {
      UserStatusList: [
        {
          To_Account: userId,
          Status: this.statusOf(userId),
          CustomStatus: this.encodedCustomStatusOf(userId),
          Platform: this.platformsOf(userId),
        },
      ],
    };
  }

  /**
   * Uses the same test as the filter for known users, so an ID that was asked for is either
   * answered there or listed here.
   */
  private errorsOfUnknown(userIds: readonly string[]): StatusError[] {
    return userIds
      .filter((userId) => !this.profiles.briefOf(userId))
      .map((userId) => ({
        To_Account: userId,
        Invalid_Account: userId,
        ErrorCode: ErrorCode.UNKNOWN_USER,
        ErrorInfo: errorText(ErrorCode.UNKNOWN_USER),
      }));
  }
}
