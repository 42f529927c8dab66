import { isLostLogin, isNetworkFailure, type ChatMessage } from "#messaging";
import { omit } from "es-toolkit";

import { ClientAccess } from "../engine/client-access.ts";
import { KeptMessages, type KeptMessage } from "./kept-messages.ts";
import type { SendOptions } from "./message-options.ts";

export interface UnsentMessage {
  message: ChatMessage;
  readonly options: SendOptions;
  /** Whether the browser keeps it when the page goes. */
  readonly isKept: boolean;
  /** A message that waits leaves by itself when the network is back, a refused one when the user wants it to. */
  state: "leaving" | "waiting" | "refused";
  /** Why it could not be sent last. */
  failure?: unknown;
}

/** The messages that the service has not taken, of all conversations, in the order in which they were sent last. */
export class UnsentMessages extends ClientAccess {
  private readonly entries = new Map<string, UnsentMessage>();
  private readonly keptMessages = new KeptMessages((kept) => this.takeOver(kept));

  constructor(private readonly handleTakenOver: (messages: ChatMessage[]) => void) {
    super();
  }

  /** At each log-in: what an earlier page has kept for the user is here again. */
  open(userID: string): void {
    this.keptMessages.open(userID);
  }

  /** Typing notices and the like are not worth sending later. */
  add(message: ChatMessage, sendOptions: SendOptions = {}): UnsentMessage | undefined {
    if (sendOptions.onlineUserOnly) return undefined;

    const options = omit(sendOptions, ["after"]);
    const isKept = this.keptMessages.keep(message, options);
    const entry: UnsentMessage = { message, options, isKept, state: "leaving" };
    this.entries.delete(message.ID);
    this.entries.set(message.ID, entry);
    this.showMarks();
    return entry;
  }

  handleSent(entry: UnsentMessage): void {
    this.keptMessages.forget(entry.message);
    this.drop(entry);
  }

  handleFailure(entry: UnsentMessage, message: ChatMessage, error: unknown): void {
    // The user has left, or has sent it again.
    if (this.entries.get(message.ID) !== entry) return;

    entry.message = message;
    entry.failure = error;
    entry.state = isNetworkFailure(error) || isLostLogin(error) ? "waiting" : "refused";
    if (entry.state === "refused" && entry.isKept) {
      this.keptMessages.keep(message, entry.options, true);
    }
    this.showMarks();
  }

  /** For messages that the user gives up. One that is leaving can't be held any more. */
  forget(isMeant: (message: ChatMessage) => boolean): void {
    for (const entry of this.entries.values()) {
      if (entry.state !== "leaving" && isMeant(entry.message)) this.handleSent(entry);
    }
  }

  /** Whoever logs out leaves nothing in the browser. */
  forgetUser(userID: string): void {
    if (userID === this.getEngine().getMyUserID()) this.close();
    this.keptMessages.forgetUser(userID);
  }

  /** The browser goes on keeping what it has. */
  close(): void {
    this.entries.clear();
    this.keptMessages.open("");
  }

  get(messageID: string): UnsentMessage | undefined {
    return this.entries.get(messageID);
  }

  /** Some of them the client knows, too, but only until the page goes. */
  getOf(conversationID: string): ChatMessage[] {
    return this.getAll()
      .map(({ message }) => message)
      .filter((message) => message.conversationID === conversationID);
  }

  getAll(): UnsentMessage[] {
    return [...this.entries.values()];
  }

  private takeOver(kept: readonly KeptMessage[]): void {
    const added = kept.filter(({ message }) => !this.entries.has(message.ID));
    for (const { message, options, isRefused } of added) {
      message.status = "fail";
      const state = isRefused ? "refused" : "waiting";
      this.entries.set(message.ID, { message, options, isKept: true, state });
    }
    this.showMarks();
    this.handleTakenOver(added.map(({ message }) => message));
  }

  private drop(entry: UnsentMessage): void {
    const { ID } = entry.message;
    if (this.entries.get(ID) === entry) this.entries.delete(ID);
    this.showMarks();
  }

  /** The list of conversations marks those whose newest message has failed. */
  private showMarks(): void {
    const times = new Map<string, number>();
    for (const { message, state } of this.getAll()) {
      const { conversationID, time = 0 } = message;
      if (state === "leaving" || !conversationID) continue;
      times.set(conversationID, Math.max(times.get(conversationID) ?? 0, time));
    }
    const shown = this.store.getData("conversation", "unsentMessageTimes");
    if (times.size === shown.size && [...times].every(([ID, time]) => shown.get(ID) === time))
      return;

    this.store.update("conversation", "unsentMessageTimes", times);
  }
}
