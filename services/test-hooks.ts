/*
 * Answers POST requests under /test/ by making the running service do things on demand, such as
 * ending sessions, sending messages, forming groups or disturbing calls. answer() finds the hook
 * by the rest of the path, runs it with the body and turns what it throws into a reply with status
 * 400. Hooks that act for a user go through run(), which executes a messaging command in that
 * user's name and sends the pushes that come of it. Fields of the body are checked by small
 * functions at the end, which throw when one doesn't fit.
 */
import type { JsonRecord } from "#common";
import {
  ElementType,
  FriendAddType,
  FriendResponse,
  GroupType,
  KickType,
} from "#messaging/protocol";
import { jsonReply, type AccountServices } from "./accounts/routes.ts";
import { GOOD_NETWORK } from "./media/forwarding/bad-network.ts";
import type { Media } from "./media/media.ts";
import type { ClientRequests } from "./messaging/client-requests.ts";
import { NO_INSTANCE } from "./messaging/call.ts";
import type { Messaging } from "./messaging/messaging.ts";
import type { WebReply, WebRequest } from "./web/web-request.ts";

const MAX_BODY_BYTES = 64 * 1024;
const PATH_START = "/test/";

/** Let people and tests try on purpose what otherwise happens by chance. Only for requests from this machine. */
export class TestHooks {
  /**
   * Keyed by what follows /test/ in the path. The arrow functions read the services only when a
   * request calls them, by which time the constructor has set them.
   */
  private readonly hooks = new Map<string, (body: JsonRecord) => void>([
    ["kick", (body) => this.kick(body)],
    ["end-token", (body) => this.accounts.sessions.endAll(text(body, "userID"))],
    ["expire-signature", (body) => this.expireSignature(text(body, "userID"))],
    ["forbid-talk", (body) => this.accounts.permissions.forbid(...pair(body))],
    ["refuse-login", (body) => this.refuseLogIn(body)],
    ["send-text", (body) => this.sendText(body)],
    ["send-element", (body) => this.sendElement(body, body.element)],
    ["befriend", (body) => this.befriend(...pair(body))],
    ["block", (body) => this.block(...pair(body))],
    ["create-group", (body) => this.createGroup(body)],
    ["disturb-media", (body) => this.disturbMedia(body)],
    ["end-media-threads", () => void this.media.breakDown()],
  ]);

  private sentCount = 0;

  constructor(
    private readonly accounts: AccountServices,
    private readonly messaging: Messaging,
    private readonly clientRequests: ClientRequests,
    private readonly media: Media,
  ) {}

  /**
   * Gives undefined for whatever isn't its concern: another method or path, another machine, or a
   * hook that doesn't exist. "/test/kick" leaves "kick" to look up.
   */
  async answer(request: WebRequest): Promise<WebReply | undefined> {
    const { method, path, isFromThisMachine } = request;
    if (method !== "POST" || !path.startsWith(PATH_START) || !isFromThisMachine) return undefined;
    const hook = this.hooks.get(path.slice(PATH_START.length));
    if (!hook) return undefined;

    // Read outside the try, so a failure here rejects answer() itself and doesn't become a 400.
    const body = await request.readRecord(MAX_BODY_BYTES);
    try {
      hook(body ?? {});
      // The reply waits for this, so a caller that gets 200 knows that saved() has resolved. If it
      // rejects, the caller gets 400.
      await this.accounts.database.saved();
      return jsonReply(200, { ok: true, data: {} });
    } catch (error) {
      return jsonReply(400, { ok: false, message: String(error) });
    }
  }

  private kick(body: JsonRecord): void {
    // Compared without conversion, so a type of another kind, such as a text in place of a number,
    // is refused.
    const type = Object.values(KickType).find((known) => known === body.type);
    if (!type) throw new Error("type is 1, 2 or 3");
    this.messaging.logIns.kick(text(body, "userID"), type);
  }

  private expireSignature(userId: string): void {
    this.accounts.signatures.expireAll(userId);
    const { logIns } = this.messaging;
    for (const instance of logIns.instancesOf(userId)) logIns.expire(instance);
  }

  private refuseLogIn(body: JsonRecord): void {
    this.clientRequests.refuseLogIns(text(body, "userID"), Number(body.times));
  }

  /**
   * Only builds the element; sendElement() takes the sender and the receiver from the same body.
   */
  private sendText(body: JsonRecord): void {
    const element = { MsgType: ElementType.MSG_TEXT, MsgContent: { Text: text(body, "text") } };
    this.sendElement(body, element);
  }

  /** As it travels: also what no client of ours would send. A `groupID` takes the place of `to`. */
  private sendElement(body: JsonRecord, element: unknown): void {
    const from = text(body, "from");
    // A whole number from 0 to 2 ** 32 - 1.
    const random = Math.floor(Math.random() * 2 ** 32);
    const content = {
      MsgClientTime: Math.floor(Date.now() / 1000),
      MsgBody: [element],
      CloudCustomData: body.cloudCustomData,
    };
    // Clients number what they send, and tell the order of messages of one second by it.
    const number = ++this.sentCount;
    // The two commands name the same things differently: MsgSeq and MsgRandom for one person,
    // ClientSeq and Random for a group. With neither groupID nor to, text() throws.
    if (body.groupID === undefined) {
      const receiver = { To_Account: text(body, "to"), MsgSeq: number, MsgRandom: random };
      this.run(from, "openim.sendmsg", { ...receiver, ...content });
    } else {
      const group = { GroupId: text(body, "groupID"), ClientSeq: number, Random: random };
      this.run(from, "group_open_http_svc.send_group_msg", { ...group, ...content });
    }
  }

  /**
   * The order matters: the second command answers the request that the first may have left. If the
   * first is refused, run() throws and the second is never sent.
   */
  private befriend(userId: string, otherId: string): void {
    this.run(userId, "sns.friend_add", {
      AddType: FriendAddType.SNS_ADD_TYPE_BOTH,
      AddFriendItem: [{ To_Account: otherId, AddSource: "AddSource_Type_Test" }],
    });
    // The other may want to be asked first; without a request this changes nothing.
    this.run(otherId, "sns.friend_response", {
      ResponseFriendItem: [
        { To_Account: userId, ResponseAction: FriendResponse.SNS_APPLICATION_AGREE_AND_ADD },
      ],
    });
  }

  private block(userId: string, otherId: string): void {
    this.run(userId, "sns.black_list_add", { To_Account: [otherId] });
  }

  /** A public group, which belongs to the first. */
  private createGroup(body: JsonRecord): void {
    // With userIDs a, b and c, a is the owner and b and c become members.
    const [owner, ...members] = userIds(body);
    this.run(owner, "group_open_http_svc.create_group", {
      Name: text(body, "name"),
      Type: GroupType.GRP_PUBLIC,
      ...(body.groupID !== undefined && { GroupId: text(body, "groupID") }),
      MemberList: members.map((member) => ({ Member_Account: member })),
    });
  }

  /** Calls feel a bad network from now on, or those of one person; numbers that are missing make it good again. */
  private disturbMedia(body: JsonRecord): void {
    // Goes by the names in GOOD_NETWORK, so other fields of the body are ignored, and one that is
    // missing or null gets its usual value.
    const numbers = Object.entries(GOOD_NETWORK).map(([name, usual]) => [
      name,
      Number(body[name] ?? usual),
    ]);
    this.media.disturb({
      ...(Object.fromEntries(numbers) as typeof GOOD_NETWORK),
      userId: body.userID === undefined ? undefined : text(body, "userID"),
    });
  }

  /**
   * Runs a command as if the user had sent it, but from no instance. An ErrorCode other than 0
   * throws before the pushes are sent, and its ErrorInfo ends up in the reply.
   */
  private run(userId: string, command: string, body: JsonRecord): void {
    const { answer, pushes } = this.messaging.commands.run(command, body, {
      userId,
      instanceId: NO_INSTANCE,
    });
    if (answer.ErrorCode !== 0) throw new Error(answer.ErrorInfo);
    this.messaging.pushes.send(pushes);
  }
}

/**
 * Checks the type alone, so an empty string passes.
 */
function text(body: JsonRecord, field: string): string {
  const value = body[field];
  if (typeof value !== "string") throw new Error(`${field} is missing`);
  return value;
}

/**
 * Exactly two: one name leaves otherId undefined and a third one lands in others, and both cases
 * throw. An empty second name is refused too.
 */
function pair(body: JsonRecord): [string, string] {
  const [userId, otherId, ...others] = userIds(body);
  if (!otherId || others.length > 0) throw new Error("userIDs are two");
  return [userId, otherId];
}

/**
 * Anything but a list counts as an empty one, and entries become strings, so 7 turns into "7".
 */
function userIds({ userIDs }: JsonRecord): readonly string[] {
  return Array.isArray(userIDs) ? userIDs.map(String) : [];
}
