/*
 * Carries operations from the call core to the messaging client and the client's events back. An
 * operation arrives as a name with JSON text; log-in, log-out and profile changes are handled
 * here, and other names are called on the client as they stand. Log-in finds or creates the client
 * and adds the listeners, which translate events for the bound observer, and log-out undoes this.
 * The client is held both here and in the shared engine module, and both are set at log-in and
 * cleared at log-out. Who brought the client decides whether log-out may end its session.
 */
import { hideSecrets, isRecord, type JsonRecord } from "#common";
import {
  type ChatInstance,
  ERROR_CODE,
  EVENT,
  type EventContents,
  Friend,
  QSignaling,
  Signaling,
  TYPES,
} from "#messaging";

import { type CoreCallback, type CoreObserver, decode } from "../call-core/edge.ts";
import type { UsageLog } from "../module.ts";
import { ChatLoginManager, isOutdated } from "./chat-login.ts";
import { getEngineModule } from "./engine-module.ts";

/**
 * Told to the core when an error has no code of its own.
 */
const UNKNOWN_FAILURE = -1;
const OUTDATED_PACKAGE =
  "The messaging package in use is outdated and doesn't fit the call engine. Please upgrade to the current one.";

/** Their answers reach the core as the text of a `response`. */
const WRAPPED_ANSWERS = new Set([
  "callExperimentalAPI",
  "invite",
  "inviteInGroup",
  "accept",
  "reject",
  "cancel",
  "modifyInvitation",
  "getUserStatus",
]);
/** Of these only the text of the sent signal is told. */
const ANSWERED_BY_SIGNAL = new Set(["invite", "inviteInGroup", "modifyInvitation"]);

/**
 * Adding and removing listeners both walk this list. A new entry also needs a case in
 * handleMessagingEvent, or it is listened to in vain.
 */
const MESSAGING_EVENTS = [
  EVENT.KICKED_OUT,
  EVENT.NET_STATE_CHANGE,
  EVENT.ROOM_CUSTOM_DATA_RECEIVED,
  EVENT.SERVER_CONFIG_UPDATED,
  EVENT.MESSAGE_RECEIVED,
] as const;

const SIGNALING_EVENTS = {
  [QSignaling.INVITEE_ACCEPTED]: "onInviteeAccepted",
  [QSignaling.INVITEE_REJECTED]: "onInviteeRejected",
  [QSignaling.INVITATION_CANCELLED]: "onInvitationCancelled",
  [QSignaling.INVITATION_TIMEOUT]: "onInvitationTimeout",
  [QSignaling.GROUP_LOST]: "onGroupLost",
  // The last to be listened to: at once come the invitations that have waited, with what others have answered.
  [QSignaling.NEW_INVITATION_RECEIVED]: "onNewInvitationReceived",
} as const;
/**
 * Object.keys keeps names like these in the order written above, so the listener for new
 * invitations is added last.
 */
const SIGNALING_EVENT_NAMES = Object.keys(SIGNALING_EVENTS) as (keyof typeof SIGNALING_EVENTS)[];

/**
 * A type that isn't listed gives undefined, and `tell` then stays silent.
 */
const KICK_OUTS: Readonly<Record<string, string | undefined>> = {
  [TYPES.KICKED_OUT_MULT_ACCOUNT]: "onKickedOffline",
  [TYPES.KICKED_OUT_MULT_DEVICE]: "onKickedOffline",
  [TYPES.KICKED_OUT_REST_API]: "onKickedOffline",
  [TYPES.KICKED_OUT_USERSIG_EXPIRED]: "onUserSigExpired",
};

/**
 * Only the two settled states are told; one in between, such as "connecting", finds no entry.
 */
const NET_STATES: Readonly<Record<string, string | undefined>> = {
  [TYPES.NET_STATE_CONNECTED]: "onConnectSuccess",
  [TYPES.NET_STATE_DISCONNECTED]: "onConnectFailed",
};

type MessagingEvent = EventContents[(typeof MESSAGING_EVENTS)[number]];
type SignalingEvent = EventContents[keyof typeof SIGNALING_EVENTS];
type Operation = (...args: unknown[]) => unknown;

/** The call core's way to the messaging client. */
export class JSKov {
  /**
   * Set from log-in to log-out. It can be undefined while the engine module already has a client
   * from outside.
   */
  private kov: ChatInstance | undefined;
  /** Whether the client was there before the engine, which then leaves it logged in. */
  private isExternalIncomingKov = false;
  private nativeObserver: CoreObserver | undefined;
  /**
   * Uses the logger getter, so the engine module is needed as soon as a bridge is made.
   */
  private readonly chatLoginManager = ChatLoginManager.getInstance(this.logger);

  static getSDKVersion(): string {
    return getEngineModule().KOV.VERSION;
  }

  bindObserver(observer: CoreObserver): void {
    this.nativeObserver = observer;
  }

  /**
   * The field is cleared along with the deletion, so later events are dropped instead of reaching
   * a deleted observer.
   */
  unBindObserver(): void {
    this.nativeObserver?.delete();
    this.nativeObserver = undefined;
  }

  /**
   * Empty as long as the core hasn't logged in, even if a client from outside has a user.
   */
  getLoginUser(): string {
    return this.kov?.getLoginUser() ?? "";
  }

  /**
   * Failures go to onError instead of rejecting. The try also spans onSuccess, so an exception
   * thrown there leads to onError too. The callback is deleted last, as it must not be used
   * afterwards.
   */
  async callJS(functionName: string, text: string, callback: CoreCallback): Promise<void> {
    try {
      callback.onSuccess(await this.perform(functionName, text));
    } catch (error) {
      const { code, message } = readFailure(error);
      callback.onError(code, message);
    } finally {
      callback.delete();
    }
  }

  /** Answers whatever the client gives at once, a promise for most operations. */
  syncCallJS(functionName: string, text: string): unknown {
    // Goes past `perform`: inner texts stay undecoded, answers aren't wrapped, and "login" or
    // "logout" would call the client's own methods.
    const parameters = decode(text);
    this.logParameters("syncCallJs ", functionName, parameters);
    try {
      // Falsy answers such as null, 0 or an empty text become undefined. Only what is thrown at
      // once gets logged below; a promise that rejects later is left to the caller.
      return this.callClient(functionName, parameters) || undefined;
    } catch (error) {
      this.logFailure(functionName, error);
      throw error;
    }
  }

  private async perform(functionName: string, text: string): Promise<unknown> {
    const { kov } = getEngineModule();
    // Tested before the name is looked at, so even a log-in is refused with an outdated client.
    if (kov && isOutdated(kov)) throw new BridgeError(UNKNOWN_FAILURE, OUTDATED_PACKAGE);
    // Log-in alone may run without a client, since it is what brings one.
    if (!kov && functionName !== "login") {
      throw new BridgeError(ERROR_CODE.USER_NOT_LOGGED_IN, "please login firstly");
    }

    const parameters = decodeInside(functionName, decode(text));
    this.logParameters("", functionName, parameters);
    switch (functionName) {
      case "login":
        return this.login(parameters as LoginParameters);
      case "logout":
        return this.logout();
      case "updateMyProfile":
        return this.updateMyProfile(parameters as JsonRecord);
      default:
        // Any other name is taken for a method of the client.
        return this.kovFunction(functionName, parameters);
    }
  }

  private async login({ sdkAppId, userId, userSig, testEnv }: LoginParameters): Promise<null> {
    // The client is kept even if the log-in below fails, so another attempt reuses it and doesn't
    // add the listeners twice.
    this.kov ??= this.findOrCreateClient(sdkAppId, testEnv);
    await this.chatLoginManager.login({
      userId,
      userSig,
      chat: this.kov,
      isForeign: this.isExternalIncomingKov,
    });
    return null;
  }

  private findOrCreateClient(sdkAppId: number, testEnv: boolean): ChatInstance {
    const module = getEngineModule();
    // Has to be read before the module's client is set below. Afterwards the engine's own client
    // would look like one from outside.
    this.isExternalIncomingKov = module.kov !== undefined;
    const client = module.kov ?? module.KOV.create({ SDKAppID: sdkAppId, testEnv });
    if (!client) throw new Error(`No messaging client for the application ${sdkAppId}`);

    // Nobody else brings what calls need, and blocked people must not ring.
    if (!module.kov) client.use([Friend, Signaling]);
    // `perform` looks at the module, so from here on it lets the other operations pass.
    module.kov = client;
    this.bindKOVEvent(client);
    return client;
  }

  private async logout(): Promise<null> {
    this.logger.debug(`[kov] logout. isExternalIncomingKov: ${this.isExternalIncomingKov}`);
    // The listeners go first, so that events caused by the log-out itself no longer reach the
    // core.
    if (this.kov) this.unbindKOVEvent(this.kov);
    // A client from outside loses only the engine's listeners and stays logged in for its owner.
    if (!this.isExternalIncomingKov) await this.chatLoginManager.logout();

    // With both references cleared, further operations fail as not logged in, and the next log-in
    // looks for a client afresh.
    this.kov = undefined;
    getEngineModule().kov = undefined;
    return null;
  }

  /** Only what is given: all else about the user stays. */
  private async updateMyProfile({ nick, avatar }: JsonRecord): Promise<null> {
    // Spreading false adds no key, so { nick: "Anna" } is sent without an avatar. An empty text is
    // still a text and is sent.
    await this.callClient("updateMyProfile", {
      ...(typeof nick === "string" && { nick }),
      ...(typeof avatar === "string" && { avatar }),
    });
    return null;
  }

  /**
   * Wraps the answer where the core expects it: the data { successUserList: [] } of getUserStatus
   * becomes { response: '{"successUserList":[]}' }. Failures are logged here and rethrown for
   * callJS to report.
   */
  private async kovFunction(functionName: string, parameters: unknown): Promise<unknown> {
    try {
      const answer = (await this.callClient(functionName, parameters)) as Answer | undefined;
      if (functionName !== "callExperimentalAPI") {
        this.logger.info(`[kov] call ${functionName} success`);
      }

      // An invitation's answer is cut down to its signal text. If any step on the way there is
      // absent, the result is an empty text, which the next check returns unwrapped.
      const data = ANSWERED_BY_SIGNAL.has(functionName)
        ? (answer?.data?.message?.payload?.data ?? "")
        : answer?.data;
      if (!data || !WRAPPED_ANSWERS.has(functionName)) return data;
      // A text is taken as it is, because stringifying it would add a second pair of quotes.
      return { response: typeof data === "string" ? data : JSON.stringify(data) };
    } catch (error) {
      this.logFailure(functionName, error);
      throw error;
    }
  }

  /** A list holds the arguments one by one. */
  private callClient(functionName: string, parameters: unknown): unknown {
    // The core picks methods by name at run time, so the compiler can't check them. A name that
    // the client lacks throws a TypeError, which callJS reports as -1.
    const client = this.kov as unknown as Record<string, Operation> | undefined;
    // Reached when a client from outside is in the module but the core hasn't logged in yet:
    // `perform` tests the module's client, this line the bridge's own.
    if (!client) throw new BridgeError(ERROR_CODE.USER_NOT_LOGGED_IN, "please login firstly");

    // [1, 2] calls the method with two arguments, { a: 1 } with one. Calling through `client`
    // keeps it as the method's `this`.
    return Array.isArray(parameters)
      ? client[functionName](...parameters)
      : client[functionName](parameters);
  }

  private bindKOVEvent(kov: ChatInstance): void {
    // The methods are handed over unbound, so the bridge goes along as their context.
    for (const name of MESSAGING_EVENTS) kov.on(name, this.handleMessagingEvent, this);
    for (const name of SIGNALING_EVENT_NAMES) {
      // A client without signaling methods is simply not listened to for signals.
      kov.addSignalingListener?.(name, this.handleSignalingEvent, this);
    }
  }

  /**
   * Mirrors bindKOVEvent with the same names, methods and context, so a change to one belongs in
   * the other.
   */
  private unbindKOVEvent(kov: ChatInstance): void {
    for (const name of MESSAGING_EVENTS) kov.off(name, this.handleMessagingEvent, this);
    for (const name of SIGNALING_EVENT_NAMES) {
      kov.removeSignalingListener?.(name, this.handleSignalingEvent, this);
    }
  }

  /**
   * Missing data becomes an empty object, so the core doesn't get undefined.
   */
  private handleSignalingEvent({ name, data }: SignalingEvent): void {
    this.nativeObserver?.onJSEvent(SIGNALING_EVENTS[name], data ?? {});
  }

  /**
   * The form of the data depends on the event: kick-outs and network states send an empty object,
   * room data the whole event, and server settings and messages JSON text.
   */
  private handleMessagingEvent(event: MessagingEvent): void {
    switch (event.name) {
      case EVENT.KICKED_OUT:
        return this.tell(KICK_OUTS[event.data.type], {});
      case EVENT.NET_STATE_CHANGE:
        return this.tell(NET_STATES[event.data.state], {});
      case EVENT.ROOM_CUSTOM_DATA_RECEIVED:
        return this.tell("onRoomCustomDataReceived", event);
      case EVENT.SERVER_CONFIG_UPDATED:
        return this.tell("onServerConfigUpdated", event.data ? JSON.stringify(event.data) : "");
      case EVENT.MESSAGE_RECEIVED:
        // To write a message as text costs about as much as receiving it, and calls need only signals.
        if (event.data?.some((message) => this.kov?.getSignalingInfo(message))) {
          // One signal is enough to pass on the whole batch, so a plain message that came along
          // with it is told too.
          this.tell("onNewMessageReceived", JSON.stringify(event.data));
        }
    }
  }

  private tell(name: string | undefined, data: unknown): void {
    if (name) this.nativeObserver?.onJSEvent(name, data);
  }

  /**
   * Looked up at each use, so the bridge logs to the module that is in place at that moment.
   */
  private get logger(): UsageLog {
    return getEngineModule().logger;
  }

  private logParameters(kind: string, functionName: string, parameters: unknown): void {
    if (functionName === "callExperimentalAPI") return;

    // The parameters of a log-in include the user's signature, which must not end up in the log.
    this.logger.debug(`[kov] ${kind}${functionName} with params`, {
      text: hideSecrets(parameters),
    });
  }

  private logFailure(functionName: string, error: unknown): void {
    this.logger.warn(`[kov] ${functionName} error:`, error as object);
  }
}

/**
 * `perform` casts the decoded text to this without checking it, so the core has to send these
 * names.
 */
interface LoginParameters {
  readonly sdkAppId: number;
  readonly userId: string;
  readonly userSig: string;
  readonly testEnv: boolean;
}

interface Answer {
  readonly data?: { readonly message?: { readonly payload?: { readonly data?: string } } };
}

/**
 * Has a code as the client's errors do, so readFailure treats both alike.
 */
class BridgeError extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

/** Some parameters hold texts of their own. */
function decodeInside(functionName: string, parameters: unknown): unknown {
  if (!isRecord(parameters)) return parameters;

  switch (functionName) {
    case "invite":
    case "inviteInGroup":
      // Works on a copy and leaves the other parameters as they are. If decoding yields nothing,
      // the client gets an empty object.
      return { ...parameters, offlinePushInfo: decode(parameters.offlinePushInfo) || {} };
    case "getUserStatus":
      // The text '["ben"]' becomes the list ["ben"].
      return { ...parameters, userIDList: decode(parameters.userIDList) };
    default:
      return parameters;
  }
}

/**
 * Copes with thrown values that aren't errors: the bare text "offline" gives the code -1 and the
 * message "offline".
 */
function readFailure(error: unknown): { code: number; message: string } {
  const { code, message } = error as { code?: number; message?: string };
  return { code: code ?? UNKNOWN_FAILURE, message: message ?? String(error) };
}
