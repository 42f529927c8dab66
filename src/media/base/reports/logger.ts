/*
 * Builds each log line once and sends it three ways: to listeners on the internal bus, to the
 * upload queue and, from a set level on, to the console. Components hold scoped loggers, which add
 * their place and owner and pass the line to the one manager. Scoped loggers form a chain through
 * their parents, and user and app are looked up along it at each write. The console receives
 * cleaned objects, the other two receive text.
 */
import { hideSecretField, hideSecrets } from "#common";

import { INNER_EVENT, innerEmitter } from "../internal-events.ts";
import { clockText, networkNow } from "../network-clock.ts";
import { environment } from "../platform/environment.ts";
import { isLogLevel, LOG_LEVEL } from "./log-levels.ts";
import { LogUpload } from "./log-upload.ts";

/** One line as it is announced on the internal bus. */
export interface LogRecord {
  log: string;
  level: number;
  userId?: string;
  sdkAppId?: number;
  /** False when the line belongs to this user alone. */
  forAllJoinedClients: boolean;
  /** Whether at least one user's request has carried it. */
  uploaded?: boolean;
}

export interface LoggerOptions {
  /** A short text for each component, such as "ws". */
  id: string;
  parent?: ScopedLogger;
  userId?: string;
  sdkAppId?: number;
  remoteUserId?: string;
  type?: "main" | "auxiliary";
  isLocal?: boolean;
}

/**
 * Decides who receives the line when it is uploaded.
 */
type LineOwner = Pick<LogRecord, "userId" | "sdkAppId" | "forAllJoinedClients">;

/**
 * The first %c styles the badge, the second ends the style, and %s takes the first part, the
 * line's prefix. The console appends the remaining parts as objects.
 */
const BADGE_FORMAT = "%cQVMR%c%s";
const BADGE_STYLE = "color: #fff; background: #1a6dff; border-radius: 3px; padding: 0 4px";
const PLAIN_STYLE = "";

/** The page's one logger. Components write through a child of it. */
export class LoggerManager {
  /** Mobile consoles show the badge's style as text. */
  static PRINT_LOG_TAG = !environment.IS_IOS && !environment.IS_ANDROID && !environment.IS_HARMONY;

  /**
   * Applies to the console alone; the upload has its own threshold. By default a DEBUG line is
   * printed but not uploaded.
   */
  private logLevel: number = LOG_LEVEL.DEBUG;
  private readonly logUpload = new LogUpload();

  /**
   * False until the first join or an explicit start, and again while uploading is disabled.
   */
  get isAbleToUpload(): boolean {
    return this.logUpload.isEnabled && this.logUpload.isStarted;
  }

  debug(...parts: unknown[]): void {
    this.log(LOG_LEVEL.DEBUG, parts);
  }

  info(...parts: unknown[]): void {
    this.log(LOG_LEVEL.INFO, parts);
  }

  warn(...parts: unknown[]): void {
    this.log(LOG_LEVEL.WARN, parts);
  }

  error(...parts: unknown[]): void {
    this.log(LOG_LEVEL.ERROR, parts);
  }

  /**
   * Callers that name no owner write for everybody who has joined.
   */
  log(
    level: number,
    parts: unknown[],
    forAllJoinedClients = true,
    userId?: string,
    sdkAppId?: number,
  ): void {
    const line = [getPrefix(level), ...parts];
    // Comes before the check of the level, so a line too low for the console still reaches
    // listeners and the upload.
    this.announce(level, line, { forAllJoinedClients, userId, sdkAppId });
    if (level >= this.logLevel) print(level, line);
  }

  getLogLevel(): number {
    return this.logLevel;
  }

  setLogLevel(level: number): void {
    if (!isLogLevel(level) || level === this.logLevel) return;

    // Written while the old level still applies, so a switch from DEBUG to ERROR is itself
    // printed.
    this.info("setLogLevel", level);
    this.logLevel = level;
  }

  enableUploadLog(): void {
    this.logUpload.isEnabled = true;
  }

  /** Lines that are written meanwhile are never sent. */
  disableUploadLog(): void {
    // Has to come before the switch: once disabled, the upload would discard this line too.
    this.warn("disableUploadLog");
    this.logUpload.isEnabled = false;
  }

  startUpload(): void {
    this.logUpload.start();
  }

  addJoinedUser(user: { userId: string; sdkAppId: number }): void {
    this.logUpload.addJoinedUser(user);
  }

  deleteJoinedUser(userId: string): void {
    this.logUpload.deleteJoinedUser(userId);
  }

  /** The lines that wait to be sent, oldest first. */
  getQueue(): LogRecord[] {
    // This is the live queue, not a copy: changes to it change what is sent.
    return this.logUpload.queue;
  }

  createLogger({ parent, ...options }: LoggerOptions): ScopedLogger {
    const logger = new ScopedLogger(this, options);
    if (parent) logger.bindParent(parent);
    return logger;
  }

  private announce(level: number, line: unknown[], owner: LineOwner): void {
    // Listeners and the queue share this one record, so a listener that changes it changes what is
    // uploaded.
    const log: LogRecord = { log: toText(line), level, ...owner };
    innerEmitter.emit(INNER_EVENT.LOG, { log });
    this.logUpload.add(log);
  }
}

/** Writes for one component: its lines carry its ID behind those of its parents. */
export class ScopedLogger {
  /**
   * Read at each write, so a new ID shows in later lines, also in those of the children.
   */
  id: string;
  readonly isLocal: boolean | undefined;
  private parent: ScopedLogger | undefined;
  private ownUserId: string | undefined;
  private ownSdkAppId: number | undefined;
  private readonly remotePlace: string;

  constructor(
    private readonly manager: LoggerManager,
    { id, userId, sdkAppId, remoteUserId, type, isLocal }: Omit<LoggerOptions, "parent">,
  ) {
    this.id = id;
    this.ownUserId = userId;
    this.ownSdkAppId = sdkAppId;
    // The type is shown only beside a remote user: "ben" and "main" give "ben main", while "main"
    // alone gives nothing.
    this.remotePlace = [remoteUserId, remoteUserId && type].filter(Boolean).join(" ");
    this.isLocal = isLocal;
  }

  /**
   * Its own value wins, else the nearest parent's. A user set on a parent later therefore reaches
   * children that already exist.
   */
  get userId(): string | undefined {
    return this.ownUserId || this.parent?.userId;
  }

  get sdkAppId(): number | undefined {
    return this.ownSdkAppId || this.parent?.sdkAppId;
  }

  debug(...parts: unknown[]): void {
    this.write(LOG_LEVEL.DEBUG, parts);
  }

  info(...parts: unknown[]): void {
    this.write(LOG_LEVEL.INFO, parts);
  }

  warn(...parts: unknown[]): void {
    this.write(LOG_LEVEL.WARN, parts);
  }

  error(...parts: unknown[]): void {
    this.write(LOG_LEVEL.ERROR, parts);
  }

  createChild(options: Omit<LoggerOptions, "parent">): ScopedLogger {
    return this.manager.createLogger({ ...options, parent: this });
  }

  /**
   * The chain must have no loop, since looking up the place follows it to its end.
   */
  bindParent(parent: ScopedLogger): void {
    this.parent = parent;
  }

  setUserId(userId: string): void {
    this.ownUserId = userId;
  }

  setSdkAppId(sdkAppId: number): void {
    this.ownSdkAppId = sdkAppId;
  }

  private write(level: number, parts: unknown[]): void {
    const { userId, sdkAppId } = this;
    // Both are needed to address a request, so a line that lacks either goes to everybody joined.
    const isForAll = !userId || !sdkAppId;
    this.manager.log(level, [`[${this.getPlace()}]`, ...parts], isForAll, userId, sdkAppId);
  }

  /**
   * Parents come first: "vt" for the remote user "ben" under "r1" becomes "r1/vt ben main".
   */
  private getPlace(): string {
    const place = this.remotePlace ? `${this.id} ${this.remotePlace}` : this.id;
    return this.parent ? `${this.parent.getPlace()}/${place}` : place;
  }
}

function getPrefix(level: number): string {
  return `[${clockText(new Date(networkNow()))}] <${LOG_LEVEL[level]}>`;
}

/**
 * Parts without text are left out, so they leave no double spaces.
 */
function toText(line: unknown[]): string {
  return line.map(toPartText).filter(Boolean).join(" ").trim();
}

function toPartText(part: unknown): string {
  if (typeof part === "string") return part.trim();
  // The message of an Error isn't enumerable, so JSON would lose it.
  if (part instanceof Error) return `${part.name}: ${part.message}`;
  try {
    // JSON.stringify answers undefined for undefined or a function, and throws on a circular
    // object. Either way the part becomes empty and the rest of the line survives.
    return JSON.stringify(part, hideSecretField) ?? "";
  } catch {
    return "";
  }
}

function print(level: number, line: unknown[]): void {
  // The level's name in lower case is also the console's method: 3 is WARN and calls console.warn.
  const method = LOG_LEVEL[level]?.toLowerCase() as "debug" | "info" | "warn" | "error";
  // Cleaned separately from the text, because here the parts stay objects that can be unfolded in
  // the console.
  const parts = line.map(hideSecrets);
  if (LoggerManager.PRINT_LOG_TAG)
    console[method](BADGE_FORMAT, BADGE_STYLE, PLAIN_STYLE, ...parts);
  else console[method](...parts);
}

/**
 * Created on import, which also subscribes its upload to the joins and leaves on the bus.
 */
export const loggerManager = new LoggerManager();
