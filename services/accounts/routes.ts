/*
 * Answers account requests with JSON envelopes. A handler is picked by method and path, reads its
 * input within a size limit, calls the account services and returns plain data. Handlers refuse by
 * throwing an AccountRefusal, and answer turns that, like other errors, into a translated envelope
 * in one place. Who is asking is settled by a session token, not by an id that the client sends.
 * Before a success is reported, the database must have saved its changes.
 */
import type { JsonRecord } from "#common";
import type { Database } from "../database/database.ts";
import type { Profiles } from "../messaging/users/profiles.ts";
import type { TalkPermissions } from "../messaging/friends/talk-permissions.ts";
import { MESSAGING_APP_ID } from "../settings.ts";
import { DiskNearlyFull, type FreeSpace } from "../free-space.ts";
import type { StorageAllowance } from "../storage-allowance.ts";
import { BodyTooLarge, type WebReply, type WebRequest } from "../web/web-request.ts";
import { AccountRefusal } from "./account-refusal.ts";
import type { Accounts } from "./accounts.ts";
import { MAX_AVATAR_BYTES, type Avatars } from "./avatars.ts";
import { PasswordLimits } from "./password-limits.ts";
import { translateRefusal } from "./refusal-texts.ts";
import type { Session, Sessions } from "./sessions.ts";
import type { UserSignatures } from "./user-signature.ts";

/**
 * Caps the URL-encoded form in cancelDemo as well as JSON bodies.
 */
const MAX_JSON_BYTES = 16 * 1024;
/** What a form adds around the file itself. */
const MAX_FORM_EXTRA_BYTES = 4096;

/**
 * The slash at the end matters: handlerOf compares this as a prefix, and answerPermission cuts off
 * exactly this length to get the other user's id.
 */
const PERMISSION_PATH = "/api/permission/interact/";
/**
 * Lies outside "/api/", so without its entry in the map handlerOf would pass it by as somebody
 * else's path.
 */
const DEMO_CANCELLATION_PATH = "/prod/base/v1/auth_users/user_delete";

export interface AccountServices {
  readonly database: Database;
  readonly accounts: Accounts;
  readonly sessions: Sessions;
  readonly signatures: UserSignatures;
  readonly avatars: Avatars;
  /** For everything that is uploaded. */
  readonly fileAllowance: StorageAllowance;
  readonly freeSpace: FreeSpace;
  readonly permissions: TalkPermissions;
  readonly profiles: Profiles;
  /** Ends an account everywhere. */
  cancelAccount(userId: string): Promise<void>;
}

/** What the app asks of the account service. Every answer is an envelope, refusals included. */
export class AccountRoutes {
  /**
   * Keys are matched exactly, so a slash too many misses. What a handler resolves to becomes
   * "data" in the envelope. renewSession is synchronous; its async wrapper gives it the Promise
   * that the map's type asks for.
   */
  private readonly handlers = new Map<string, (request: WebRequest) => Promise<JsonRecord>>([
    ["POST /api/auth/register", (request) => this.register(request)],
    ["POST /api/auth/login", (request) => this.logIn(request)],
    ["POST /api/auth/usersig", async (request) => this.renewSession(request)],
    ["POST /api/auth/cancel", (request) => this.cancel(request)],
    ["POST /api/user/avatar", (request) => this.uploadAvatar(request)],
    [`POST ${DEMO_CANCELLATION_PATH}`, (request) => this.cancelDemo(request)],
  ]);

  /**
   * One instance for all requests, so that whatever it keeps about an address or a name lasts from
   * one request to the next.
   */
  private readonly passwordLimits = new PasswordLimits();

  constructor(private readonly services: AccountServices) {}

  /**
   * Resolves to undefined when no route here fits, which leaves the request to the caller.
   */
  async answer(request: WebRequest): Promise<WebReply | undefined> {
    const handler = this.handlerOf(request);
    if (!handler) return undefined;

    try {
      const data = await handler(request);
      // Needed for handlers that only read, too: what they read may come from a change that is not
      // on disk yet. A failure here also ends as a refusal.
      await this.services.database.saved();
      return jsonReply(200, { ok: true, data });
    } catch (error) {
      const refusal = toRefusal(error, request);
      const message = translateRefusal(refusal.text, request.headers["accept-language"]);
      return jsonReply(refusal.status, { ok: false, message });
    }
  }

  /**
   * "GET /api/permission/interact/anna" isn't in the map but has the prefix. "PUT /api/auth/login"
   * has neither and gets a 404 envelope, while "/index.html" gives undefined.
   */
  private handlerOf({ method, path }: WebRequest) {
    const handler = this.handlers.get(`${method} ${path}`);
    if (handler) return handler;
    if (method === "GET" && path.startsWith(PERMISSION_PATH)) {
      return async (request: WebRequest) => this.answerPermission(request);
    }
    if (!path.startsWith("/api/")) return undefined;
    // Rejects instead of answering directly, so that the 404 passes through the same catch and
    // translation as other refusals.
    return () => Promise.reject(new AccountRefusal(404, "接口不存在"));
  }

  private async register(request: WebRequest): Promise<JsonRecord> {
    const registration = await readTexts(request, ["username", "password", "nickname"]);
    const { accounts, profiles } = this.services;
    // The profile is made through a callback, which leaves the moment to accounts.register. If any
    // of this throws, no session is started.
    const userId = await this.passwordLimits.work(request.address, () =>
      accounts.register(registration, (id, nick) => profiles.create(id, nick)),
    );
    return this.sessionRecord(this.services.sessions.start(userId));
  }

  private async logIn(request: WebRequest): Promise<JsonRecord> {
    const { username, password } = await readTexts(request, ["username", "password"]);
    // Unlike registration, this also hands over the name being tried, so the limiter can tell
    // apart attempts on different accounts from one address.
    const userId = await this.passwordLimits.logIn(request.address, username, () =>
      this.services.accounts.logIn(username, password),
    );
    return this.sessionRecord(this.services.sessions.start(userId));
  }

  /**
   * The client keeps its token and gets a later end, together with a newly made signature.
   */
  private renewSession(request: WebRequest): JsonRecord {
    const { userId, token } = this.authenticate(request);
    return this.sessionRecord(this.services.sessions.renew(userId, token));
  }

  private async cancel(request: WebRequest): Promise<JsonRecord> {
    // The account to end comes from the token alone; the body isn't read.
    const { userId } = this.authenticate(request);
    await this.services.cancelAccount(userId);
    return { userID: userId };
  }

  /** The older form of the same request. Nobody reads its answer. */
  private async cancelDemo(request: WebRequest): Promise<JsonRecord> {
    const form = new URLSearchParams((await request.readBody(MAX_JSON_BYTES)).toString());
    const userId = this.services.sessions.userOf(form.get("token") ?? "");
    // Token and id must belong together: anna's token sent with ben's id is refused with 401, and
    // neither account is ended.
    if (!userId || userId !== form.get("userId")) throw sessionOver();

    await this.services.cancelAccount(userId);
    return { userID: userId };
  }

  private async uploadAvatar(request: WebRequest): Promise<JsonRecord> {
    // Comes before the body is read, so that a caller without a session can't make the service
    // take in a whole picture.
    const { userId } = this.authenticate(request);
    const picture = await readFormFile(request, "avatar");
    const { avatars, fileAllowance, freeSpace, profiles } = this.services;
    // Asks with the size of the file itself, without the form around it, which is known only after
    // parsing.
    if (!fileAllowance.take(userId, picture.length)) {
      throw new AccountRefusal(429, "上传过于频繁，请稍后重试");
    }
    await freeSpace.demand(picture.length);
    // The avatar so far is looked up after the waits above, so a change made during them is taken
    // into account.
    return { avatar: await avatars.store(userId, picture, profiles.senderOf(userId).avatar) };
  }

  private answerPermission(request: WebRequest): JsonRecord {
    const { userId } = this.authenticate(request);
    let otherId: string;
    try {
      // "a%20b" becomes "a b". A broken escape such as "%zz" throws a URIError, which would end as
      // a 500 if it weren't turned into a 400 here.
      otherId = decodeURIComponent(request.path.slice(PERMISSION_PATH.length));
    } catch {
      throw badRequest();
    }
    return { allowed: this.services.permissions.mayTalk(userId, otherId) };
  }

  private authenticate({ headers }: WebRequest): { userId: string; token: string } {
    // Demands "Bearer" in this spelling, one space and a token without white space. "bearer abc"
    // or a missing header ends as a 401.
    const token = /^Bearer (\S+)$/.exec(headers.authorization ?? "")?.[1] ?? "";
    const userId = this.services.sessions.userOf(token);
    if (!userId) throw sessionOver();
    return { userId, token };
  }

  /**
   * "expire" is the end of the session. The signature is made anew on each call and has a lifetime
   * of its own.
   */
  private sessionRecord({ userId, token, expiresAtMs }: Session): JsonRecord {
    return {
      userID: userId,
      userSig: this.services.signatures.create(userId),
      SDKAppID: MESSAGING_APP_ID,
      expire: new Date(expiresAtMs).toISOString(),
      username: userId,
      token,
    };
  }
}

async function readTexts<Field extends string>(
  request: WebRequest,
  fields: readonly Field[],
): Promise<Record<Field, string>> {
  const body = await request.readRecord(MAX_JSON_BYTES);
  // Checks types only: empty strings pass, and further fields stay in the record that the caller
  // gets.
  if (!body || fields.some((field) => typeof body[field] !== "string")) {
    throw badRequest();
  }
  return body as Record<Field, string>;
}

async function readFormFile(request: WebRequest, field: string): Promise<Uint8Array> {
  let body: Buffer;
  try {
    // The extra bytes make room for boundaries and part headers, so that a file of exactly
    // MAX_AVATAR_BYTES still fits.
    body = await request.readBody(MAX_AVATAR_BYTES + MAX_FORM_EXTRA_BYTES);
  } catch (error) {
    // Caught here to name the picture limit; toRefusal would give the general text for large
    // bodies.
    if (!(error instanceof BodyTooLarge)) throw error;
    throw new AccountRefusal(413, "图片不能超过 5 MB");
  }

  const headers = { "Content-Type": request.headers["content-type"] ?? "" };
  // Response does the multipart parsing. It finds the boundary in the Content-Type header, so
  // without that header parsing fails and the client gets a 400.
  const form = await new Response(new Uint8Array(body), { headers }).formData().catch(() => {
    throw badRequest();
  });
  const file = form.get(field);
  // A missing field is null, a plain text field is a string, and a file input left blank can
  // arrive as a file of size 0.
  if (!file || typeof file === "string" || file.size === 0) {
    throw new AccountRefusal(400, "请选择图片");
  }
  return new Uint8Array(await file.arrayBuffer());
}

function badRequest(): AccountRefusal {
  return new AccountRefusal(400, "请求格式不正确");
}

function sessionOver(): AccountRefusal {
  return new AccountRefusal(401, "登录已过期，请重新登录");
}

/**
 * Known errors keep their own status. Anything else becomes a 500 whose details go to the log and
 * not to the client.
 */
function toRefusal(error: unknown, { method, path, isCutOff }: WebRequest): AccountRefusal {
  if (error instanceof AccountRefusal) return error;
  if (error instanceof DiskNearlyFull) return new AccountRefusal(507, "服务器存储空间不足");
  if (error instanceof BodyTooLarge) return new AccountRefusal(413, "请求内容过大");

  // What went wrong then follows from that.
  if (isCutOff) console.warn(`${method} ${path} was cut off: ${String(error)}`);
  else console.error(`${method} ${path} failed:`, error);
  return new AccountRefusal(500, "服务异常，请稍后重试");
}

/**
 * "no-store" keeps tokens and signatures out of caches.
 */
export function jsonReply(status: number, body: JsonRecord): WebReply {
  return {
    status,
    headers: { "Content-Type": "application/json; charset=utf-8", "Cache-Control": "no-store" },
    body: JSON.stringify(body),
  };
}
