import type { ChatInstance } from "../../chat-instance.ts";
import { ChatCore } from "../client-hub.ts";
import { ERROR_CODE } from "../errors/error-codes.ts";
import { ChatError } from "../errors/chat-error.ts";
import type { EventListenerOf, EventName } from "../events/event-contents.ts";
import { safeStringify } from "../utils/safe-json.ts";
import { NEED_LOG_API } from "./logged-operations.ts";
import { type ParameterRules, validateParameters } from "./parameter-rules.ts";

type Operation = (...args: never[]) => unknown;
type Arguments = readonly unknown[];

export interface ApiRegistration {
  readonly apiName: string;
  readonly context: object;
  /** The method of `context` that does the work; the operation's own name unless given. */
  readonly methodName?: string;
  /** Given the list of arguments, answers whether this handler takes the call. */
  readonly matcher?: (args: Arguments) => boolean;
}

export interface ValidateConfig {
  /** The operations that only a logged-in user may call. */
  readonly auth?: Readonly<Record<string, boolean>>;
  readonly params?: Readonly<Record<string, ParameterRules>>;
}

/** Called with an operation's name before it runs; refuses the call by throwing. */
type Interceptor = (operation: string) => void;

const EVENT_TYPE_LOGIN = 4;

/** The parameters that open what is the user's alone. */
const SECRETS = ["userSig", "longPollingKey"];

const loggedOperations: ReadonlySet<string> = new Set(NEED_LOG_API);

/** The experimental operations that every client has. */
const ownExperimentalOperations = new Map<string, (options: unknown) => unknown>([
  [
    "statQEPKeyFeatures",
    (options) => ChatCore.ssoLog.debug("statQEPKeyFeatures", safeStringify(options)),
  ],
  [
    "isFeatureEnabledForStat",
    (options) => ChatCore.ssoLog.debug("isFeatureEnabledForStat", safeStringify(options)),
  ],
  [
    "setApplicationID",
    (options) => ChatCore.store.set("instance", { applicationID: Number(options) || 0 }),
  ],
]);

/**
 * Puts the operations of modules and plug-ins onto the `ChatInstance`. An operation may have several handlers;
 * the first that takes the arguments runs. Login and parameters are checked before, at the call itself.
 */
export class ApiManager {
  private static instance?: ApiManager;

  static getInstance(): ApiManager {
    return (this.instance ??= new ApiManager());
  }

  private readonly handlers = new Map<string, ApiRegistration[]>();
  private readonly experimentalOperations = new Map<string, (options: unknown) => unknown>();
  private readonly needsLogin = new Map<string, boolean>();
  private readonly parameterRules = new Map<string, ParameterRules>();
  private interceptors: { interceptor: Interceptor; context: unknown }[] = [];

  private readonly apiMap: Record<string, Operation> = {
    on: (event: EventName, listener: EventListenerOf<EventName>, context?: unknown) =>
      ChatCore.notificationCenter.subscribeApplication(event, listener, context),
    off: (event: EventName, listener: EventListenerOf<EventName>, context?: unknown) =>
      ChatCore.notificationCenter.unSubscribeOuterEvent(event, listener, context),
    callExperimentalAPI: (name: string, options?: unknown) =>
      this.callExperimentalAPI(name, options),
    registerPlugin: (...args: unknown[]) =>
      ChatCore.ssoLog.debug("registerPlugin", safeStringify(args[0])),
    setLogLevel: (level: number) => {
      ChatCore.ssoLog.debug("setLogLevel", String(level));
      ChatCore.ssoLog.setLogLevel(level);
    },
  };

  registerApi(registration: ApiRegistration): void {
    const { apiName } = registration;
    const handlers = this.handlers.get(apiName);
    if (handlers) handlers.push(registration);
    else this.handlers.set(apiName, [registration]);
    this.apiMap[apiName] ??= (...args) => this.call(apiName, args);
  }

  /** Reached through `callExperimentalAPI` alone, without checks. A later registration replaces an earlier one. */
  registerExperimentalAPI(name: string, context: object, methodName = name): void {
    const method = (context as Record<string, Operation>)[methodName];
    this.experimentalOperations.set(name, method.bind(context) as (options: unknown) => unknown);
  }

  registerValidateConfig({ auth = {}, params = {} }: ValidateConfig): void {
    for (const [name, isNeeded] of Object.entries(auth)) this.needsLogin.set(name, isNeeded);
    for (const [name, rules] of Object.entries(params)) this.parameterRules.set(name, rules);
  }

  registerInterceptor(interceptor: Interceptor, context?: unknown): void {
    this.interceptors.push({ interceptor, context });
  }

  /** Throws when the call must not run. */
  validateAndExecute(operation: string, args: Arguments): void {
    requireAuth(this.needsLogin.get(operation), operation);
    validateParameters(this.parameterRules.get(operation), args, operation);
    for (const { interceptor, context } of this.interceptors) interceptor.call(context, operation);
  }

  /** All operations by name, for modules and plug-ins that need one of another's. */
  getApiMap(): ChatInstance {
    return this.apiMap as unknown as ChatInstance;
  }

  /** Adds operations that run without checks and logs. */
  addPlainOperations(operations: Partial<ChatInstance>): void {
    Object.assign(this.apiMap, operations);
  }

  /** Lets go of an ended client's modules. The object with the operations stays, and the new client fills it. */
  reset(): void {
    for (const operation of this.handlers.keys()) delete this.apiMap[operation];
    this.handlers.clear();
    this.experimentalOperations.clear();
    this.interceptors = [];
  }

  private call(operation: string, args: Arguments): unknown {
    const startTime = ChatCore.timeManager.getServerTimeMs();
    const isLogged = loggedOperations.has(operation);
    if (isLogged) {
      const text = `${operation} start params: ${describeForLog(args)}`;
      ChatCore.ssoLog.debug(operation, text);
    }
    this.validateAndExecute(operation, args);

    const handler = this.handlers
      .get(operation)
      ?.find(({ matcher }) => !matcher || matcher(args) === true);
    if (!handler) {
      // Answering nothing would tell the caller that it has worked.
      throw new ChatError({
        functionName: operation,
        code: ERROR_CODE.INVALID_OPERATION,
        message: "Nothing that is installed takes these arguments",
      });
    }

    const succeed = (result: unknown) => {
      const details = takeSuccessLog(result);
      if (isLogged) logSuccess(operation, startTime, details);
      return result;
    };
    try {
      const method = (handler.context as Record<string, Operation>)[
        handler.methodName ?? operation
      ];
      const result = method.apply(handler.context, args as never[]);
      if (!isPromiseLike(result)) return succeed(result);

      return result.then(succeed, (error: unknown) => {
        logFailure(operation, startTime, error);
        throw error;
      });
    } catch (error) {
      logFailure(operation, startTime, error);
      throw error;
    }
  }

  private callExperimentalAPI(name: string, options: unknown): unknown {
    const method = "callExperimentalAPI";
    const params = describeForLog(options);
    ChatCore.ssoLog.debug(method, `${method}.${name} start params: ${params}`);
    const operation = this.experimentalOperations.get(name) ?? ownExperimentalOperations.get(name);
    if (operation) return operation(options);

    ChatCore.ssoLog.error(method, `${method}.${name} not found, params: ${params}`);
    return Promise.reject(new ChatError({ code: ERROR_CODE.INVALID_OPERATION }));
  }
}

export function registerApi(registration: ApiRegistration): void {
  ApiManager.getInstance().registerApi(registration);
}

export function registerExperimentalAPI(name: string, context: object, methodName?: string): void {
  ApiManager.getInstance().registerExperimentalAPI(name, context, methodName);
}

export function registerValidateConfig(config: ValidateConfig): void {
  ApiManager.getInstance().registerValidateConfig(config);
}

export function registerInterceptor(interceptor: Interceptor, context?: unknown): void {
  ApiManager.getInstance().registerInterceptor(interceptor, context);
}

/** Throws when a call of the operation with these arguments must not run. */
export function validateAndExecute(operation: string, args: readonly unknown[]): void {
  ApiManager.getInstance().validateAndExecute(operation, args);
}

/** Throws when nobody is logged in though the operation needs it. */
export function requireAuth(isNeeded: boolean | undefined, operation: string): void {
  if (isNeeded && !ChatCore.store.get("login")?.isLoggedIn) {
    throw new ChatError({ functionName: operation, code: ERROR_CODE.USER_NOT_LOGGED_IN });
  }
}

interface SuccessLog {
  readonly message?: string;
  readonly moreMessage?: string;
}

/** What a handler adds for the log is not meant for the caller. */
function takeSuccessLog(result: unknown): SuccessLog {
  if (typeof result !== "object" || result === null || !("successLog" in result)) return {};

  const { successLog } = result;
  delete result.successLog;
  return successLog ?? {};
}

function logSuccess(
  operation: string,
  callTime: number,
  { message = "", moreMessage = "" }: SuccessLog,
): void {
  const { timeManager, ssoLog } = ChatCore;
  // The login has just learnt the service's time: its start was noted by the local clock.
  const startTime =
    operation === "login" ? callTime + timeManager.getTimeOffsetWithServer() : callTime;
  ssoLog.info(operation, `${operation} success ${message} ${moreMessage}`, {
    costTime: timeManager.getServerTimeMs() - startTime,
    eventType: getEventType(operation),
    message,
    moreMessage,
    startTime,
  });
}

function logFailure(operation: string, startTime: number, error: unknown): void {
  const { message, errorMessage } = (error ?? {}) as { message?: string; errorMessage?: string };
  ChatCore.ssoLog.error(operation, `${operation} fail ${message || errorMessage})`, {
    error,
    costTime: ChatCore.timeManager.getServerTimeMs() - startTime,
    eventType: getEventType(operation),
    startTime,
  });
}

function getEventType(operation: string): number {
  return operation === "login" ? EVENT_TYPE_LOGIN : 0;
}

function describeForLog(parameters: unknown): string {
  return safeStringify(parameters, (name, value) => (SECRETS.includes(name) ? "" : value));
}

function isPromiseLike(value: unknown): value is Promise<unknown> {
  return typeof (value as Promise<unknown> | null | undefined)?.then === "function";
}
