import { isRecord } from "#common";
import {
  ElementType,
  isEntitled,
  isInvitation,
  readCall,
  readSignal,
  SIGNAL_BUSINESS_ID,
  SignalingActionType,
  type MessageElement,
  type ReceivedCall,
  type ReceivedSignal,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import { firstPositionAt, timeOf } from "../positions.ts";
import type { StoredMessage } from "./stored-messages.ts";

interface Sent extends Pick<StoredMessage, "sender" | "random"> {
  /** None before the first message. */
  readonly chat: number | undefined;
}
type SaidRow = Pick<StoredMessage, "position" | "sender" | "random" | "body">;
interface Said extends SaidRow {
  readonly signal: ReceivedSignal;
  readonly call: ReceivedCall | undefined;
}

const { INVITE, ACCEPT_INVITE } = SignalingActionType;

/** Devices wait a while for each other before one tells that nobody has answered, and lines may be slow. */
const PATIENCE_SECONDS = 30;
/** By then calls are over, and with them invitations that never run out. */
const LONGEST_CALL_SECONDS = 24 * 60 * 60;
/** Between voice and video, by one person in one call. */
const MOST_SWITCHES = 20;
/** More than a call brings, however many take part. */
const MOST_SIGNALS = 200;

/**
 * Finds what people may say of a call though they may not write: whoever is invited answers, whoever has invited takes it
 * back, and whoever takes part switches between voice and video and tells that the call is over. Each says it once,
 * except the switches.
 */
export class Invitations {
  private readonly readAbout: Statement<SaidRow>;

  constructor(database: Database) {
    this.readAbout = database.prepare(
      `SELECT * FROM (
         SELECT position, sender, random, body FROM messages INDEXED BY call_signals
         WHERE chat = ? AND position >= ? AND instr(body, 'inviteID') > 0 ORDER BY position DESC LIMIT ${MOST_SIGNALS}
       ) WHERE instr(body, ?) > 0 ORDER BY position`,
    );
  }

  /** Whether the call needs this message, which then holds nothing else. */
  isAwaited(body: readonly MessageElement[], message: Sent): boolean {
    const signal = signalIn(body);
    if (!signal || body.length > 1) return false;
    return signal.actionType === INVITE
      ? this.isAboutOwnCall(signal, message)
      : this.isOwnAnswer(signal, message);
  }

  /**
   * Whether the message tells of a call that its receiver has never begun. The line that a call leaves stands among the
   * words of whoever began it.
   */
  isMadeUp(
    body: readonly MessageElement[],
    message: Sent & Pick<StoredMessage, "receiver">,
  ): boolean {
    const { sender, receiver } = message;
    const signal = signalIn(body);
    if (!signal || receiver === null || sender === receiver) return false;

    const isNamed = signal.inviter === receiver || readCall(signal.data)?.starter === receiver;
    if (!isNamed) return false;
    return !this.saidBefore(message, receiver).some(
      (said) => said.sender === receiver && isCall(said),
    );
  }

  private isOwnAnswer(signal: ReceivedSignal, message: Sent): boolean {
    const { inviteID } = signal;
    const known = this.saidBefore(message, inviteID).filter(
      (said) => said.signal.inviteID === inviteID,
    );
    const invitation = known.find(isOpenInvitation);
    const isNew = !known.some((said) => said.sender === message.sender && said !== invitation);
    return isNew && Boolean(invitation) && isEntitled(signal, message.sender, invitation!.signal);
  }

  private isAboutOwnCall(signal: ReceivedSignal, message: Sent): boolean {
    const about = readCall(signal.data);
    if (!about || isInvitation(about)) return false;

    const { callId, command } = about;
    const said = this.saidBefore(message, callId).filter(({ call }) => call?.callId === callId);
    const own = said.filter(({ sender }) => sender === message.sender);
    const accepted = said.filter((one) => isAcceptance(one, said));
    const hasAccepted = accepted.some(({ sender }) => sender === message.sender);
    const takesPart = hasAccepted || (own.some(isCall) && accepted.length > 0);
    if (!takesPart || own.some(({ call }) => call?.command === "hangup")) return false;

    const switches = own.filter(({ call }) => call?.command.startsWith("switch"));
    return command === "hangup" || switches.length < MOST_SWITCHES;
  }

  /** The signals of a chat that name an invitation or a call, without this one: it may be sent again. */
  private saidBefore({ chat, sender, random }: Sent, id: string): Said[] {
    if (!id || chat === undefined) return [];

    const since = firstPositionAt(Math.floor(Date.now() / 1000) - LONGEST_CALL_SECONDS);
    return this.readAbout.all(chat, since, id).flatMap((row) => {
      const signal = signalIn(JSON.parse(row.body));
      const isSame = row.sender === sender && row.random === random;
      return signal && !isSame ? { ...row, signal, call: readCall(signal.data) } : [];
    });
  }
}

function isOpenInvitation({ signal, sender, position }: Said): boolean {
  const { actionType, timeout } = signal;
  const end = timeout ? timeOf(position) + timeout + PATIENCE_SECONDS : Infinity;
  return actionType === INVITE && isEntitled(signal, sender, signal) && Date.now() / 1000 < end;
}

function isCall({ signal, call }: Said): boolean {
  return signal.actionType === INVITE && isInvitation(call);
}

/** Anybody can say that he accepts. It counts when somebody else has invited him. */
function isAcceptance({ signal, sender }: Said, said: readonly Said[]): boolean {
  return (
    signal.actionType === ACCEPT_INVITE &&
    said.some(
      (one) =>
        one.sender !== sender &&
        one.signal.inviteID === signal.inviteID &&
        isCall(one) &&
        isEntitled(one.signal, one.sender, one.signal) &&
        isEntitled(signal, sender, one.signal),
    )
  );
}

/**
 * Which step of a call stands as a line of its own in the chat; empty for what people write. Pages take some lines as
 * read, so nobody may put one in the place of his words, or words in the place of a line.
 */
export function stepOfCallIn(body: readonly MessageElement[]): string {
  const signal = signalIn(body);
  if (signal?.businessID !== SIGNAL_BUSINESS_ID) return "";
  return `${signal.actionType} ${isInvitation(readCall(signal.data))}`;
}

/** The first element is what screens show of a message. Group tips have none. */
function signalIn(body: unknown): ReceivedSignal | undefined {
  if (!Array.isArray(body)) return undefined;

  const [{ MsgType, MsgContent }] = body as MessageElement[];
  if (MsgType !== ElementType.MSG_CUSTOM || !isRecord(MsgContent)) return undefined;
  return readSignal(MsgContent.Data);
}
