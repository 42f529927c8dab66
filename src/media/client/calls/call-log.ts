/*
 * Wraps a method so that each call is logged, counted and, if it fails, turned into an RtcError.
 * The arguments are put into text before the method runs, and that text serves both the opening
 * line and a later failure line. Synchronous and asynchronous failures go through the same
 * conversion, so callers see one kind of error.
 */
import { hideSecretField } from "#common";

import { RtcError } from "../../base/errors/public-error.ts";
import { ApiKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { getMediaStreamTrackInfo } from "../../base/text-forms.ts";
import { getValueType, isPlainObject } from "../../base/value-types.ts";
import type { MethodWrapper } from "./method-wrappers.ts";

interface LogOwner {
  readonly _log: Pick<ScopedLogger, "info" | "error">;
}

interface CallLogOptions<Arguments> {
  /** What the call is about, for the lines that tell its end. */
  getSubject?: (args: Arguments) => string;
  /** What is written in place of one argument. */
  replaceArg?: (args: Arguments) => { argIndex: number; value: unknown };
  /** Where the outcome is counted; without it, where the method's are. */
  getKVReportKey?: (args: Arguments) => number | undefined;
  /**
   * Such a call goes straight to the method: no lines, no counting, and its errors stay
   * unconverted.
   */
  ignoreLog?: (args: Arguments) => boolean;
  /**
   * Spares just the error line; the failure is still counted and converted.
   */
  ignoreErrorLog?: (args: Arguments) => boolean;
}

/** Writes down and counts how each call ended, and makes a public error of whatever failed. */
export function apiCallLog<Owner extends LogOwner, Arguments extends unknown[]>(
  options: CallLogOptions<NoInfer<Arguments>> = {},
): MethodWrapper<Owner, Arguments> {
  // The inner function is no arrow, so "this" is the object the method was called on. The arrows
  // within it rely on that.
  return (name, method) =>
    function (...args) {
      if (options.ignoreLog?.(args)) return method.apply(this, args);

      const subject = options.getSubject?.(args) ?? "";
      const replacement = options.replaceArg?.(args);
      // The method "with" makes a copy, so the log shows the replacement while the method still
      // gets the original argument.
      const shownArgs: unknown[] = replacement
        ? args.with(replacement.argIndex, replacement.value)
        : args;
      const text = args.length > 0 ? describeArguments(shownArgs) : "";
      // If getKVReportKey is given, its answer stands even when undefined; the table by method
      // name is not asked then.
      const key = options.getKVReportKey
        ? options.getKVReportKey(args)
        : (ApiKVKey as Readonly<Partial<Record<string, number>>>)[name];
      this._log.info(`${name}() ${text}`.trim());

      const convert = (cause: unknown): RtcError => {
        // A single argument is attached bare, several as an array.
        const error = RtcError.convertFrom(cause, name, args.length > 1 ? args : args[0]);
        kvStatManager.addFailedEvent({ key, error });
        if (options.ignoreErrorLog?.(args)) return error;

        // An extra code of 0 gives way to the main code. The code is added to the line just when
        // the message doesn't contain it already.
        const code = error.extraCode || error.code;
        const shownCode = error.message.includes(String(code)) ? "" : ` code:${code}`;
        this._log.error(`${name}() failed ${subject} ${error}${shownCode} params: ${text}`);
        return error;
      };
      let result: unknown;
      try {
        result = method.apply(this, args);
      } catch (error) {
        throw convert(error);
      }
      if (!(result instanceof Promise)) {
        kvStatManager.addSuccessEvent({ key });
        return result;
      }

      // The clock starts once the method has returned its promise, so the cost covers the waiting
      // and not the synchronous part.
      const startTime = performance.now();
      // Both handlers go into one then, so an error thrown by the success handler is not counted
      // as a failure of the method.
      return result.then(
        (value: unknown) => {
          kvStatManager.addSuccessEvent({ key, cost: performance.now() - startTime });
          this._log.info(`${name}() success ${subject}`.trim());
          return value;
        },
        (error: unknown) => {
          throw convert(error);
        },
      );
    };
}

/** One line without secrets; what has no text of its own is named by its kind. */
export function describeArguments(args: readonly unknown[]): string {
  return `[${args.map(describeArgument).join(",")}]`;
}

function describeArgument(argument: unknown): string {
  try {
    // An undefined argument has no JSON text and is written as "null", which keeps its place in
    // the list.
    return JSON.stringify(argument, describeValue) ?? "null";
  } catch {
    // Reached for values JSON can't write, such as an object that contains itself.
    return `"type:${getValueType(argument)}"`;
  }
}

/**
 * JSON.stringify calls this for the argument itself, with an empty field name, and then for each
 * field within. Returned arrays and plain objects are walked further, so nested secrets come by
 * here too.
 */
function describeValue(field: string, value: unknown): unknown {
  if (typeof value === "function") return "type:function";
  if (typeof value !== "object" || value === null) return hideSecretField(field, value);
  if (Array.isArray(value) || isPlainObject(value)) return hideSecretField(field, value);

  const type = getValueType(value);
  if (type.endsWith("mediastreamtrack")) return getMediaStreamTrackInfo(value as MediaStreamTrack);
  return type.endsWith("element") ? `id: ${(value as Element).id} type:${type}` : `type:${type}`;
}
