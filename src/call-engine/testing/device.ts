import { QEPCallEngineWASM } from "../call-core/call-core.ts";
import { type CallWorld, MemoryChat, MemoryMedia } from "./call-world.ts";

/** Somebody's phone or browser: a call core, and what it has told. */
export class Device {
  readonly events: { readonly name: string; readonly contents: Record<string, unknown> }[] = [];
  readonly chat: MemoryChat;
  readonly media: MemoryMedia;
  private readonly core: QEPCallEngineWASM;

  constructor(
    world: CallWorld,
    readonly userID: string,
  ) {
    this.chat = new MemoryChat(world);
    this.media = new MemoryMedia(world);
    this.core = new QEPCallEngineWASM(true, this.chat, this.media);
    this.core.setObserver((name, text) => {
      this.events.push({ name, contents: JSON.parse(text) as Record<string, unknown> });
      if (name === "ON_CALL_BEGIN") void this.ask("openMicrophone").catch(() => {});
    });
  }

  async logIn(): Promise<void> {
    await this.ask("login", 1, this.userID, "signature");
  }

  ask(operation: string, ...args: unknown[]): Promise<Record<string, unknown>> {
    return new Promise((resolve, reject) => {
      this.core.callAPI(
        operation,
        args.length > 0 ? JSON.stringify(args) : "{}",
        (result) => resolve(JSON.parse(result) as Record<string, unknown>),
        (code, message) => reject(Object.assign(new Error(message), { code })),
      );
    });
  }

  /** The page goes without a word. */
  disappear(): void {
    this.chat.close();
    this.media.disappear();
  }
}
