import { expect, vi } from "vitest";

type ChatEngine = typeof import("#chat-engine");
type Engine = ReturnType<ChatEngine["QEPChatEngine"]["getInstance"]>;
export type MessageModel = InstanceType<ChatEngine["MessageModel"]>;
export type Session = Readonly<Record<string, string>>;

interface OpenCall {
  readonly inviteID: string;
  readonly inviter: string;
}

const APPLICATION_ID = 1600000001;
const LONGEST_LOADING_MS = 10_000;

/** All devices find the same storage here. What one of them has not sent yet stays its own: none is ever gone. */
const locks = { request: () => new Promise(() => {}) };
Object.defineProperty(globalThis, "navigator", { value: { userAgent: "", locks } });

/** Somebody's device with everything that the chat screens stand on, as if they were open. */
export class TestDevice {
  private static lastPage: Promise<unknown> = Promise.resolve();

  /** A page on which nobody has logged in yet. */
  static openPage(port: number): Promise<Engine> {
    return this.inTurn(() => makeEngine(port));
  }

  static logIn(session: Session, port: number, page?: Engine): Promise<TestDevice> {
    return page
      ? this.enter(session, page)
      : this.inTurn(async () => this.enter(session, await makeEngine(port)));
  }

  /** What a device loads late comes with the modules of the page that was made last. */
  private static inTurn<Result>(make: () => Promise<Result>): Promise<Result> {
    const made = this.lastPage.catch(() => {}).then(make);
    this.lastPage = made;
    return made;
  }

  private static async enter(session: Session, engine: Engine): Promise<TestDevice> {
    const { userID, userSig } = session;
    await engine.login({ SDKAppID: APPLICATION_ID, chat: engine.chat, userID, userSig });
    engine.setLogLevel(4);
    const device = new TestDevice(engine, session);
    await device.loadLateCode();
    return device;
  }

  /** Those that others have begun, the newest last. */
  readonly calls: OpenCall[] = [];

  private constructor(
    readonly engine: Engine,
    readonly session: Session,
  ) {
    this.client.addSignalingListener("newInvitationReceived", ({ data }) => this.calls.push(data));
  }

  get userID(): string {
    return this.engine.userID;
  }

  get client() {
    return this.engine.chat!;
  }

  get openChat(): string {
    return this.engine.QEPStore.getData("conversation", "currentConversationID");
  }

  /** The open chat as it is on the screen. */
  get messages(): readonly MessageModel[] {
    return this.engine.QEPStore.getData("chat", "messageList");
  }

  get texts(): string[] {
    return this.messages.filter(({ isDeleted }) => !isDeleted).map(textOf);
  }

  async open(conversationID: string): Promise<void> {
    if (conversationID === this.openChat) return;

    await this.engine.QEPConversation.switchConversation(conversationID);
    if (conversationID) {
      await vi.waitFor(() => expect(this.isPageLoaded).toBe(true), LONGEST_LOADING_MS);
    }
  }

  async scrollUp(): Promise<void> {
    await this.engine.QEPChat.getMessageList();
  }

  async scrollToTop(): Promise<void> {
    while (!this.engine.QEPStore.getData("chat", "isCompleted")) await this.scrollUp();
  }

  /** As a file does, the message goes out only when something before it has ended. */
  say(conversationID: string, text: string, after?: Promise<unknown>): Promise<unknown> {
    return this.engine.QEPChat.sendMessage(this.write(conversationID, text), after && { after });
  }

  /** Reaches those who are online now, and is kept nowhere. */
  whisper(conversationID: string, text: string): Promise<unknown> {
    const message = this.write(conversationID, text);
    return this.engine.QEPChat.sendMessage(message, { onlineUserOnly: true });
  }

  /** Begins a call between two as the call screens do, but it rings without end. Answers its invitation. */
  async call(userID: string): Promise<string> {
    const data = describeCall(this.userID);
    const { inviteID, data: sent } = await this.client.invite({ userID, data });
    this.showOwnSignal(sent.message);
    return inviteID;
  }

  /** Accepts, rejects or cancels a call. */
  async settleCall(
    action: "accept" | "reject" | "cancel",
    { inviteID, inviter }: OpenCall,
  ): Promise<void> {
    const { data } = await this.client[action]({ inviteID, data: describeCall(inviter) });
    this.showOwnSignal(data.message);
  }

  /** A line of the list of conversations. */
  listed(conversationID: string) {
    return this.engine.QEPConversation.findConversation(conversationID);
  }

  logOut(): Promise<void> {
    return this.engine.destroy();
  }

  /** As long as no other page is made, it is this device's own. */
  private async loadLateCode(): Promise<void> {
    const notice = { conversationType: "@KOV#SYSTEM" } as never;
    const { client } = this;
    await Promise.allSettled([
      client.modifyMessage(notice),
      client.deleteMessage([notice]),
      client.revokeMessage(notice),
    ]);
  }

  private write(conversationID: string, text: string) {
    const conversationType = conversationID.startsWith("GROUP") ? "GROUP" : "C2C";
    const to = conversationID.slice(conversationType.length);
    return this.client.createTextMessage({ to, conversationType, payload: { text } });
  }

  private showOwnSignal(message: ReturnType<MessageModel["getMessage"]>): void {
    if (message.conversationID === this.openChat) {
      this.engine.QEPChat.updateMessageList([message], "push");
    }
  }

  private get isPageLoaded(): boolean {
    const { QEPStore } = this.engine;
    return (
      QEPStore.getData("chat", "isCompleted") || QEPStore.getData("chat", "nextReqMessageID") !== ""
    );
  }
}

/** Each device gets modules of its own, so that none can be made beside another one. */
async function makeEngine(port: number): Promise<Engine> {
  vi.resetModules();
  // oxlint-disable-next-line no-restricted-imports -- Here the service meets what people use.
  const { QEPChatEngine } = await import("#chat-engine");
  const engine = QEPChatEngine.getInstance();
  const proxyServer = `ws://ws.localhost:${port}`;
  engine.createChat({ SDKAppID: APPLICATION_ID, proxyServer, userID: "", userSig: "" });
  // The late code of live groups has to come while the modules are still this device's.
  await engine.chat!.callExperimentalAPI("stopMessageLongPolling", { groupID: "none" });
  return engine;
}

function describeCall(caller: string): string {
  const data = { cmd: "audioCall", inviter: caller };
  return JSON.stringify({ businessID: "av_call", call_type: 1, data });
}

export function textOf({ type, payload, isRevoked }: MessageModel): string {
  if (isRevoked) return "(revoked)";
  return (payload as { text?: string }).text ?? type;
}
