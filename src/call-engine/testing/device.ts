/*
 * Plays one user of a call in a test. A device owns a call core and turns its callbacks into
 * promises, while whatever the core tells its observer is kept in `events` in order of arrival.
 * The core works with the very `chat` and `media` handed in, so `disappear` acts on those two and
 * tells the core nothing.
 */
import { QEPCallEngineWASM } from "../call-core/call-core.ts";
import type { ChatPort } from "../call-core/chat-port.ts";
import type { CallRequest } from "../call-core/operations.ts";
import type { MemoryChat, MemoryMedia } from "./call-world.ts";

/** Somebody's phone or browser: a call core, and what it has told. */
export class Device<Chat extends ChatPort = MemoryChat> {
  readonly events: { readonly name: string; readonly contents: Record<string, unknown> }[] = [];
  private readonly core: QEPCallEngineWASM;

  constructor(
    readonly userID: string,
    readonly chat: Chat,
    readonly media: MemoryMedia,
  ) {
    this.core = new QEPCallEngineWASM(true, chat, media);
    this.core.setObserver((name, text) => {
      this.events.push({ name, contents: JSON.parse(text) as Record<string, unknown> });
      // Nobody waits for this promise, so without the empty catch a failure would become an
      // unhandled rejection.
      if (name === "ON_CALL_BEGIN") void this.ask("openMicrophone").catch(() => {});
    });
  }

  async logIn(userSig = "signature"): Promise<void> {
    await this.ask("login", 1, this.userID, userSig);
  }

  ask(...[operation, ...args]: CallRequest): Promise<Record<string, unknown>> {
    return new Promise((resolve, reject) => {
      // Arguments travel as a JSON array, such as `[1,"user1","signature"]` for a login, but as an
      // empty object when there are none.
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
