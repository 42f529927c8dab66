import { isRecord } from "#common";
import { ErrorCode, type AnswerStatus, type LogInAnswer } from "#messaging/protocol";
import type { SignatureCheck } from "../accounts/user-signature.ts";
import { LostTransaction, type Database } from "../database/database.ts";
import { StorageAllowance } from "../storage-allowance.ts";
import { Unfinished, type CommandTable } from "./commands.ts";
import {
  CLOSE_POLICY_VIOLATED,
  type ClientConnection,
  type ClientRequest,
  type RequestHandler,
} from "./connection.ts";
import { packetFrame, writtenFrame } from "./frame.ts";
import type { Instance } from "./log-ins.ts";
import type { Messaging } from "./messaging.ts";
import { Refusal } from "../requests/refusal.ts";
import { isText, isWholeNumber, ownValue } from "../requests/request-checks.ts";
import { setImmediate } from "../unattended.ts";

/** Answered to everybody, since they come before a log-in or without a name. */
const OPEN_COMMANDS = new Set(["heartbeat.alive", "imopenstat.kov_web_report_v2"]);

/** Clients don't wait for these. */
const UNANSWERED_COMMANDS = new Set(["StreamMsg.AckHttp"]);

/** They show the signature again where all others show the session key. */
const UPLOAD_COMMAND = /^im_bvs_msg\./;

/** What they fetch may have changed since: whoever asks once more hears what is true by then. */
const FETCHING_COMMAND = /get/;

/** Far more than anybody writes, and little for a disk. */
const MAX_REQUEST_BYTES_PER_HOUR = 200 * 1024 * 1024;

/** A reader meets others who write to a full disk again and again. */
const MAX_READ_ATTEMPTS = 10;

interface LogInSettings {
  readonly presenceIntervalSeconds: number;
  checkSignature(signature: string, userId: string, appId: number): SignatureCheck;
}

/** Finds out who asks, lets clients log in and out, and hands everything else to the command table. */
export class ClientRequests implements RequestHandler {
  /** How many log-ins of a user are still to be refused. */
  private readonly refusals = new Map<string, number>();
  /** Any request may store what it holds. */
  private readonly allowance = new StorageAllowance(MAX_REQUEST_BYTES_PER_HOUR);

  constructor(
    private readonly database: Database,
    private readonly messaging: Messaging,
    private readonly settings: LogInSettings,
  ) {}

  handleRequest(connection: ClientConnection, request: ClientRequest): void {
    if (OPEN_COMMANDS.has(request.command)) {
      connection.answer(request, { ErrorCode: ErrorCode.OK });
      return;
    }
    try {
      this.handleClientRequest(connection, request);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      this.answerWhenSaved(connection, request, {
        ErrorCode: error.code,
        ErrorInfo: error.message,
      });
    }
  }

  /**
   * After a reconnection reports and other requests come before the log-in. A report is as good as read; whoever shows no
   * valid key hears it before the socket closes, so that the client asks no second time.
   */
  handleLargeRequest(connection: ClientConnection, request: ClientRequest): boolean {
    if (OPEN_COMMANDS.has(request.command)) {
      connection.answer(request, { ErrorCode: ErrorCode.OK });
      return false;
    }
    try {
      connection.instance ??= this.identify(connection, request);
      return true;
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      connection.answer(request, { ErrorCode: error.code, ErrorInfo: error.message });
      connection.end(CLOSE_POLICY_VIOLATED, "Log in first");
      return false;
    }
  }

  handleClosed(connection: ClientConnection): void {
    if (connection.instance) this.messaging.logIns.disconnect(connection.instance, connection);
  }

  /** Lets the next log-ins of a user fail. */
  refuseLogIns(userId: string, times: number): void {
    this.refusals.set(userId, times);
  }

  private handleClientRequest(connection: ClientConnection, request: ClientRequest): void {
    switch (request.command) {
      case "im_open_status.wslogin":
        return this.logIn(connection, request);
      case "im_open_status.wslogout":
        return this.logOut(connection, request);
      case "openim.ws_msg_push_ack":
        return this.confirmPush(connection, request);
      case "group_open_long_polling_http_svc.get_msg":
        return this.pollLiveGroup(connection, request);
      default:
        return this.runCommand(connection, request);
    }
  }

  private runCommand(connection: ClientConnection, request: ClientRequest): void {
    const { command, sequence } = request;
    const instance = this.identify(connection, request);
    const earlier = instance.answers.find(command, sequence);
    if (earlier) {
      connection.send(earlier.frame);
      for (const frame of this.messaging.pushes.ownNewsSince(earlier.position, instance)) {
        connection.send(frame);
      }
      return;
    }

    if (!this.allowance.take(instance.userId, request.size)) {
      throw new Refusal(ErrorCode.TOO_MUCH_STORED);
    }
    this.answerCommand(connection, request, instance);
  }

  private answerCommand(
    connection: ClientConnection,
    request: ClientRequest,
    instance: Instance,
    attempt = 1,
  ): void {
    const { command, body } = request;
    const outcome = this.messaging.commands.begin(command, body, instance);
    this.answerOutcome(connection, request, instance, attempt, outcome);
  }

  private answerOutcome(
    connection: ClientConnection,
    request: ClientRequest,
    instance: Instance,
    attempt: number,
    outcome: ReturnType<CommandTable["begin"]>,
  ): void {
    if (outcome instanceof Unfinished) {
      connection.takeAnotherTurn(() =>
        this.answerOutcome(connection, request, instance, attempt, outcome.goOn()),
      );
      return;
    }

    const { command, sequence } = request;
    const { answer, pushes, hasOnlyRead } = outcome;
    if (UNANSWERED_COMMANDS.has(command)) return;

    // Only what may be done again is kept until then: many requests wait for the disk together.
    const repeatable = hasOnlyRead && attempt < MAX_READ_ATTEMPTS ? request : undefined;
    const frame = packetFrame(command, sequence, answer);
    connection.prepare(frame);
    const prepared = this.messaging.pushes.prepare(pushes);
    const position = this.messaging.positions.newest();
    // What was only read may still be on its way to the disk.
    this.database.whenSaved((failure) => {
      if (failure instanceof LostTransaction && repeatable) {
        // Whoever wrote is still undoing it.
        setImmediate(() => this.answerCommand(connection, repeatable, instance, attempt + 1));
        return;
      }
      if (failure) {
        connection.answer({ command, sequence }, { ErrorCode: ErrorCode.SERVICE_FAULT });
        return;
      }
      if (!FETCHING_COMMAND.test(command)) {
        instance.answers.add(command, sequence, frame, position);
      }
      connection.send(frame);
      this.messaging.pushes.deliver(prepared);
    });
    if (attempt > 1) this.database.commitChanges();
  }

  private logIn(connection: ClientConnection, request: ClientRequest): void {
    const { logIns, deliveries, pushes, status } = this.messaging;
    const { instance, key } = this.enter(connection, request);
    const answer = this.welcome(instance, key);
    const resendKept = pushes.findKept(instance);

    this.database.whenSaved((failure) => {
      if (failure) {
        connection.answer(request, { ErrorCode: ErrorCode.SERVICE_FAULT });
        return;
      }
      if (instance.endCode !== null) {
        connection.answer(request, { ErrorCode: instance.endCode });
        return;
      }
      // The client may have left meanwhile, and nothing would tell that it is gone.
      if (!connection.isOpen) return;
      if (connection.instance !== instance) this.handleClosed(connection);
      connection.instance = instance;
      connection.sessionKey = key;

      connection.answer(request, answer);
      deliveries.handleLogIn(instance);
      logIns.connect(instance, connection);
      resendKept();
      status.handleLogIn(instance);
    });
  }

  /** A client that was here before shows its session key, a new one a signature of the account service. */
  private enter(
    connection: ClientConnection,
    request: ClientRequest,
  ): { instance: Instance; key: string } {
    const { a2: key } = request.head;
    if (typeof key === "string") {
      const instance = this.identify(connection, request);
      this.refuseWhenTold(instance.userId);
      return { instance, key };
    }

    const { userId, expiresAt } = this.readSignature(request);
    this.refuseWhenTold(userId);
    const { clientId, platform } = connection.client;
    return this.messaging.logIns.create({ userId, clientId, platform, expiresAt }, connection);
  }

  private readSignature({ head }: ClientRequest): { userId: string; expiresAt: number } {
    const { identifier: userId, usersig: signature, sdkappid: appId } = head;
    if (typeof userId !== "string" || typeof signature !== "string" || typeof appId !== "number") {
      throw new Refusal(ErrorCode.NOT_LOGGED_IN);
    }

    const check = this.settings.checkSignature(signature, userId, appId);
    if (check.state !== "valid") {
      const hasExpired = check.state === "expired";
      throw new Refusal(hasExpired ? ErrorCode.SIGNATURE_EXPIRED : ErrorCode.SIGNATURE_REFUSED);
    }
    return { userId, expiresAt: Math.ceil(check.expiresAtMs / 1000) };
  }

  private welcome(instance: Instance, key: string): AnswerStatus & LogInAnswer {
    const { profiles, status, positions } = this.messaging;
    const user = profiles.briefOf(instance.userId);
    if (!user) throw new Refusal(ErrorCode.UNKNOWN_USER);
    return {
      ErrorCode: ErrorCode.OK,
      ErrorInfo: "",
      ActionStatus: "OK",
      TinyId: user.tinyId,
      A2Key: key,
      InstId: instance.instanceId,
      TimeStamp: positions.now(),
      HelloInterval: this.settings.presenceIntervalSeconds,
      CustomStatus: status.encodedCustomStatusOf(instance.userId),
    };
  }

  private refuseWhenTold(userId: string): void {
    const times = this.refusals.get(userId) ?? 0;
    if (times <= 0) return;

    this.refusals.set(userId, times - 1);
    throw new Refusal(ErrorCode.LOG_IN_REFUSED);
  }

  /** Always a success: a client that was kicked or never known wants out as well. The socket lives on. */
  private logOut(connection: ClientConnection, request: ClientRequest): void {
    const { a2: key } = request.head;
    const instance =
      typeof key === "string" ? this.messaging.logIns.findByKey(key) : connection.instance;
    if (instance) this.messaging.logIns.end(instance);
    if (instance === connection.instance) {
      connection.instance = undefined;
      connection.sessionKey = undefined;
    }
    this.answerWhenSaved(connection, request, { ErrorCode: ErrorCode.OK });
  }

  /** Answered when there is something to tell. Asking again costs nothing, so no answer is kept. */
  private pollLiveGroup(connection: ClientConnection, request: ClientRequest): void {
    const instance = this.identify(connection, request);
    const body = isRecord(request.body) ? request.body : {};
    const [key, start] = [ownValue(body, "Key"), ownValue(body, "StartSeq")];
    if (!isText(key) || !isWholeNumber(start)) throw new Refusal(ErrorCode.BAD_REQUEST);

    this.messaging.liveGroups.poll(key, start, instance, (bodyStart, bodyEnd) =>
      connection.send(writtenFrame(request.command, request.sequence, bodyStart, bodyEnd)),
    );
  }

  /** Never answered. */
  private confirmPush({ instance }: ClientConnection, { body }: ClientRequest): void {
    const sessionData = isRecord(body) ? ownValue(body, "SessionData") : undefined;
    if (instance && typeof sessionData === "string") {
      this.messaging.pushes.handleConfirmed(instance, sessionData);
    }
  }

  /** After a reconnection requests may come before the log-in; the session key says whose they are. */
  private identify(connection: ClientConnection, request: ClientRequest): Instance {
    const { a2: key, identifier } = request.head;
    if (key === undefined && UPLOAD_COMMAND.test(request.command)) {
      return this.identifyUploader(connection, request);
    }
    if (typeof key !== "string") throw new Refusal(ErrorCode.NOT_LOGGED_IN);
    if (identifier !== undefined) {
      throw new Refusal(ErrorCode.BAD_REQUEST, "identifier and a2 exclude each other");
    }

    const { logIns } = this.messaging;
    const instance = key === connection.sessionKey ? connection.instance : logIns.findByKey(key);
    if (!instance) throw new Refusal(ErrorCode.SIGNATURE_EXPIRED);
    if (instance.endCode !== null) throw new Refusal(instance.endCode);
    if (logIns.hasExpired(instance)) throw new Refusal(ErrorCode.SIGNATURE_EXPIRED);

    if (!connection.instance) {
      connection.instance = instance;
      connection.sessionKey = key;
    }
    logIns.handleSeen(instance);
    return instance;
  }

  /** After a reconnection this may come before the log-in, too; the client's own name leads to the log-in that it has. */
  private identifyUploader({ client }: ClientConnection, request: ClientRequest): Instance {
    const { userId } = this.readSignature(request);
    for (const instance of this.messaging.logIns.instancesOf(userId)) {
      if (instance.clientId === client.clientId) return instance;
    }
    throw new Refusal(ErrorCode.NOT_LOGGED_IN);
  }

  private answerWhenSaved(
    connection: ClientConnection,
    request: ClientRequest,
    answer: AnswerStatus,
  ): void {
    this.database.whenSaved(() => connection.answer(request, answer));
  }
}
