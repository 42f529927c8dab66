/*
 * Speaks the messaging protocol over a single WebSocket, so that tests can see and shape each
 * packet. ask() files a resolver under the number and command of its request, send() builds the
 * frame, and handleFrame() brings the answer back to that resolver. Packets that nobody waits for
 * are pushes, kept in items, or land in packets. What logIn() stores in identity goes into the
 * head of each later request.
 */
import { once } from "node:events";
import { crc32, inflateSync } from "node:zlib";
import {
  COMPRESSED_FRAME_MARK,
  PushCommand,
  REQUEST_HEAD_CONSTANTS,
  type AnswerHead,
  type AnswerBody,
  type CommandName,
  type CommandRequest,
  type Packet,
  type PushBody,
  type PushItem,
} from "#messaging/protocol";
import { WebSocket } from "ws";

const COMPRESSED_MARK = Buffer.from(COMPRESSED_FRAME_MARK);

/** A messaging client of few words: one socket, numbered requests, confirmed pushes. */
export class TestClient {
  static async connect(
    port: number,
    clientId: string = crypto.randomUUID(),
    path = "/binfo",
  ): Promise<TestClient> {
    const client = new TestClient(port, clientId, path);
    // Rejects if the socket fails before it opens, since once() also listens for errors. Later
    // errors go to the empty listener set in the constructor; without one they would be thrown.
    await once(client.socket, "open");
    return client;
  }

  readonly socket: WebSocket;
  /** Items of all pushes, in the order of arrival. */
  readonly items: PushItem[] = [];
  /** Other pushes. */
  readonly packets: Packet<AnswerHead, unknown>[] = [];
  readonly identity: Record<string, unknown> = { sdkappid: 1600000001 };
  confirmsPushes = true;
  onPush: (item: PushItem) => void = () => {};

  private sequence = 1000;
  /**
   * By number and command joined, such as "1001im_open_status.wslogin".
   */
  private readonly waiting = new Map<string, (body: never) => void>();

  private constructor(
    port: number,
    readonly clientId: string,
    private readonly path: string,
  ) {
    this.socket = new WebSocket(
      `ws://127.0.0.1:${port}${path}?instanceid=${clientId}&platform=1&compress=gzip`,
    );
    this.socket.on("message", (bytes: Buffer) => this.handleFrame(bytes));
    this.socket.on("error", () => {});
  }

  /** Logs in with a signature, or with the session key that an earlier client got. */
  async logIn(session: { userID: string; userSig: string } | TestClient) {
    // Copies the fields, so the two clients don't share one identity afterwards.
    if (session instanceof TestClient) Object.assign(this.identity, session.identity);
    else Object.assign(this.identity, { identifier: session.userID, usersig: session.userSig });

    const answer = await this.ask("im_open_status.wslogin", {
      State: "Online",
      is_web_uniapp: 0,
      InstType: 0,
    });
    // From here on the session key stands in for the signature. After a refused login the identity
    // stays as it was sent.
    if (answer.ErrorCode === 0) {
      delete this.identity.identifier;
      delete this.identity.usersig;
      this.identity.a2 = answer.A2Key;
      this.identity.tinyid = answer.TinyId;
    }
    return answer;
  }

  ask<Name extends CommandName>(
    command: Name,
    body: CommandRequest<Name>,
    head: Record<string, unknown> = {},
  ): Promise<AnswerBody<Name>> {
    // A first request gets 1001. send() counts up to 1002 as well, but the seq passed in the head
    // replaces that, so the next request gets 1003. Gaps are therefore normal.
    const sequence = (head.seq as number) ?? ++this.sequence;
    // The resolver is in place before the request leaves, so no answer can come too early. Without
    // an answer the promise stays pending.
    const answer = new Promise<AnswerBody<Name>>((resolve) =>
      this.waiting.set(`${sequence}${command}`, resolve),
    );
    this.send(command, body, { seq: sequence, ...head });
    return answer;
  }

  send(command: string, body: object, head: Record<string, unknown> = {}): void {
    const bodyText = JSON.stringify(body);
    // Later entries win, so a test can replace anything through head, even the checksum. That one
    // covers bodyText, which is why the frame below uses this very string.
    const headText = JSON.stringify({
      servcmd: command,
      ...REQUEST_HEAD_CONSTANTS,
      ...this.identity,
      seq: ++this.sequence,
      cs: crc32(bodyText),
      ...head,
    });
    const frame = `{"head":${headText},"body":${bodyText}}`;
    this.socket.send(this.path === "/binfo" ? Buffer.from(frame) : frame);
  }

  /** Waits until so many items have been pushed. */
  async pushed(count: number): Promise<PushItem[]> {
    // Looks again after each message, as answers arrive here too. The listener from the
    // constructor runs first, so items is up to date by then. The list is the live one and may
    // hold more than count.
    while (this.items.length < count) await once(this.socket, "message");
    return this.items;
  }

  /**
   * Drops the connection at once, without the closing handshake.
   */
  close(): void {
    this.socket.terminate();
  }

  private handleFrame(bytes: Buffer): void {
    // The mark takes the first four bytes, and only what follows it is inflated.
    const isCompressed = bytes.subarray(0, 4).equals(COMPRESSED_MARK);
    const text = (isCompressed ? inflateSync(bytes.subarray(4)) : bytes).toString();
    const packet = JSON.parse(text) as Packet<AnswerHead, unknown>;

    const resolve = this.waiting.get(`${packet.head.seq}${packet.head.servcmd}`);
    if (resolve) {
      this.waiting.delete(`${packet.head.seq}${packet.head.servcmd}`);
      resolve(packet.body as never);
    } else if (packet.head.servcmd === PushCommand.EVENTS) {
      this.handlePush(packet.body as PushBody);
    } else {
      this.packets.push(packet);
    }
  }

  /**
   * Takes the first event of a push only. With confirmsPushes off, the service gets no
   * confirmation, but the item is still recorded.
   */
  private handlePush({ NeedAck, SessionData, EventArray: [item] }: PushBody): void {
    if (NeedAck && this.confirmsPushes) this.send("openim.ws_msg_push_ack", { SessionData });
    this.items.push(item);
    this.onPush(item);
  }
}
