import { isRecord } from "#common";
import {
  BUSINESS_SERVICES,
  COMMUNITY_SERVICE,
  ErrorCode,
  SERVICES_WITH_COMMUNITY_NAME,
  type AnswerStatus,
  type CommandAnswer,
  type CommandName,
  type CommandRequest,
} from "#messaging/protocol";
import type { Database } from "../database/database.ts";
import { Call, type Caller, type Push } from "./call.ts";
import { Refusal } from "../requests/refusal.ts";
import { ownValue, type Check } from "../requests/request-checks.ts";

/*
 * How to add a command: write its request and answer into `CommandMap` of the protocol, then add it to the `commands`
 * of the class that owns its topic:
 *
 *     readonly commands = [
 *       command("recentcontact.top", { OperationType: isOneOf(1, 2) }, (request, call) => {
 *         ...                                    // change the database; a thrown `Refusal` undoes all of it
 *         call.pushToOwnOthers({ RecentContactMod: [...] });   // or call.push(userId, item)
 *         return {};                             // the status fields are added
 *       }),
 *     ];
 *
 * The handler sees only the fields that it names a check for. Pushes leave after the answer, in the order in which they
 * were named, when everything is on disk. Whether one is kept for instances that are away is said in push-kinds.ts.
 * A new topic class is created in messaging.ts.
 */

export interface Command {
  readonly name: CommandName;
  readonly changesAtOnce: boolean;
  answer(body: Record<string, unknown>, call: Call): object;
}

/** Classes that own a topic register their commands through this. */
export interface Topic {
  readonly commands: readonly Command[];
}

export interface Outcome {
  readonly answer: AnswerStatus;
  readonly pushes: readonly Push[];
  /** Nothing was changed, so that it may be done again. */
  readonly hasOnlyRead: boolean;
}

/**
 * In place of an answer that takes long: the others have their turn before it goes on. For commands that only read, since
 * what a part has changed stays when a later one is refused.
 */
export class Unfinished<Answer> {
  constructor(readonly goOn: () => Answer | Unfinished<Answer>) {}
}

interface CommandOptions {
  /** `From_Account` names the sender of a message, not who acts: the handler checks it itself. */
  readonly accountsNameMessage?: boolean;
  /** All that can be refused is refused before the handler changes anything, and what it changes takes one statement. */
  readonly changesAtOnce?: boolean;
}

/** Fields that name who acts. They come from outside, so they have to name the caller. */
const ACTING_ACCOUNT_FIELDS = [
  "Add_Account",
  "Del_Account",
  "Deleter_Account",
  "Handle_Account",
  "Pinner_Account",
  "UnPinner_Account",
  "str_user_id",
];

export function command<
  Name extends CommandName,
  Field extends keyof CommandRequest<Name> & string = never,
>(
  name: Name,
  checks: { readonly [F in Field]: Check<CommandRequest<Name>[F]> },
  handle: (
    request: Pick<CommandRequest<Name>, Field>,
    call: Call,
  ) => CommandAnswer<Name> | Unfinished<CommandAnswer<Name>>,
  { accountsNameMessage = false, changesAtOnce = false }: CommandOptions = {},
): Command {
  const fields = Object.entries(checks) as [string, Check<unknown>][];
  const actingFields = accountsNameMessage
    ? ACTING_ACCOUNT_FIELDS
    : ["From_Account", ...ACTING_ACCOUNT_FIELDS];
  return {
    name,
    changesAtOnce,
    answer(body, call) {
      for (const field of actingFields) refuseForeignAccount(ownValue(body, field), call.userId);
      for (const [field, check] of fields) {
        if (!check(ownValue(body, field))) {
          throw new Refusal(ErrorCode.BAD_REQUEST, `${field} of ${name} is missing or malformed`);
        }
      }
      const request = countRepeatedOnce(body, fields);
      return handle(request as Pick<CommandRequest<Name>, Field>, call);
    },
  };
}

/** Some fields hold the account in a list. */
function refuseForeignAccount(named: unknown, userId: string): void {
  if (named === undefined || named === userId) return;
  if (!Array.isArray(named) || named.some((account) => account !== userId)) {
    throw new Refusal(ErrorCode.FOREIGN_ACCOUNT);
  }
}

/** Whoever names the same ID a thousand times in a list gets the work and the answer for one. */
function countRepeatedOnce(
  body: Record<string, unknown>,
  fields: readonly [string, unknown][],
): Record<string, unknown> {
  let request = body;
  for (const [field] of fields) {
    const value = body[field];
    if (!Array.isArray(value) || value.length < 2) continue;

    // Records differ always: the same person may stand in many of them.
    const once = new Set(value);
    if (once.size < value.length) request = { ...request, [field]: [...once] };
  }
  return request;
}

/** Finds the handler of a command and runs it: wholly, or not at all. */
export class CommandTable {
  private readonly commands = new Map<string, Command>();

  constructor(
    private readonly database: Database,
    topics: readonly Topic[],
  ) {
    for (const { commands } of topics) {
      for (const added of commands) {
        if (this.commands.has(added.name)) throw new Error(`${added.name} is registered twice`);
        this.commands.set(added.name, added);
      }
    }
  }

  /** Does all of a command, however long others wait. */
  run(name: string, body: unknown, caller: Caller): Outcome {
    let outcome = this.begin(name, body, caller);
    while (outcome instanceof Unfinished) outcome = outcome.goOn();
    return outcome;
  }

  /** Does as much of a command as fits into a turn. */
  begin(name: string, body: unknown, caller: Caller): Outcome | Unfinished<Outcome> {
    const found = this.find(name);
    if (!found) return answerWithoutHandler(name);
    if (!isRecord(body)) return refused(new Refusal(ErrorCode.BAD_REQUEST));

    const call = new Call(caller);
    return this.do(found, () => found.answer(body, call), call);
  }

  private do(command: Command, work: () => object, call: Call): Outcome | Unfinished<Outcome> {
    try {
      if (command.changesAtOnce) return succeeded(this.database.changeAtOnce(work), call, false);

      const { writtenRows } = this.database;
      const answer = this.database.change(work);
      if (answer instanceof Unfinished) {
        const goOn = answer.goOn as () => object;
        return new Unfinished(() => this.do(command, goOn, call));
      }
      return succeeded(answer, call, this.database.writtenRows === writtenRows);
    } catch (error) {
      if (error instanceof Refusal) return refused(error);

      console.error(`${command.name} failed:`, error);
      return refused(new Refusal(ErrorCode.SERVICE_FAULT));
    }
  }

  /** Commands of communities and topics arrive under another service name and have the same handler. */
  private find(name: string): Command | undefined {
    const known = this.commands.get(name);
    if (known) return known;

    const [service, method] = name.split(".", 2);
    if (service !== COMMUNITY_SERVICE) return undefined;

    for (const plainService of SERVICES_WITH_COMMUNITY_NAME) {
      const found = this.commands.get(`${plainService}.${method}`);
      if (found) return found;
    }
    return undefined;
  }
}

/** The application's own commands go to services that are not here; their callers want to hear that it went well. */
function answerWithoutHandler(name: string): Outcome {
  const [service] = name.split(".", 1);
  if (!BUSINESS_SERVICES.some((known) => known === service)) {
    return refused(new Refusal(ErrorCode.UNKNOWN_COMMAND));
  }
  return {
    answer: { ErrorCode: ErrorCode.OK, ErrorInfo: "" },
    pushes: [],
    hasOnlyRead: true,
  };
}

function succeeded(answer: object, { pushes }: Call, hasOnlyRead: boolean): Outcome {
  return {
    answer: { ErrorCode: ErrorCode.OK, ActionStatus: "OK", ...answer },
    pushes,
    hasOnlyRead,
  };
}

function refused({ code, message }: Refusal): Outcome {
  return {
    answer: { ErrorCode: code, ErrorInfo: message, ActionStatus: "FAIL" },
    pushes: [],
    hasOnlyRead: true,
  };
}
