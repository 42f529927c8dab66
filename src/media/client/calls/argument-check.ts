import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode, ErrorCode, ErrorCodeDictionary } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import { RtcError } from "../../base/errors/public-error.ts";
import { loggerManager, type ScopedLogger } from "../../base/reports/logger.ts";
import { getValueType } from "../../base/value-types.ts";
import type { Plugin } from "../../plugins/plugin.ts";
import type { Room } from "../../room/room.ts";
import type { MethodWrapper } from "./method-wrappers.ts";

type Class = abstract new (...args: never[]) => unknown;
type TypeOption = string | Class | null | undefined;

/** What one value must be like. */
export interface ParameterRule {
  name?: string;
  required?: boolean;
  /** One name of a type, or several types of which one must fit. */
  type?: string | readonly TypeOption[];
  /** False forbids 0 and blank texts. */
  allowEmpty?: boolean;
  notLessThanZero?: boolean;
  min?: number;
  max?: number;
  /** A class, or the `_name` of the value. */
  instanceOf?: Class | string;
  values?: readonly unknown[];
  properties?: Readonly<Record<string, ParameterRule>>;
  arrayItem?: ParameterRule;
  /** Comes last, and fails by throwing. Public calls run it for a missing value too. */
  validate?(
    value: unknown,
    key: string,
    fnName: string,
    className: string,
    client: CheckedClient,
  ): void;
  /** Is checked in place of a missing value. */
  defaultValue?: unknown;
}

/** One rule for the first argument, or one for each. */
export type ArgumentRules = ParameterRule | readonly ParameterRule[];

/** What rules may ask of the client that is called. */
export interface CheckedClient {
  readonly _name: string;
  readonly _log: ScopedLogger;
  readonly room: Room;
  readonly _plugins: ReadonlyMap<string, Plugin>;
}

interface Check {
  rule: ParameterRule;
  value: unknown;
  key: string;
  fnName: string;
  className: string;
}

type Failure = keyof typeof INTERNAL_TEXTS;

const INTERNAL_TEXTS = {
  INVALID_PARAMETER_REQUIRED: "INVALID_PARAMETER_REQUIRED",
  INVALID_PARAMETER_TYPE: "INVALID_PARAMETER_TYPE",
  INVALID_PARAMETER_EMPTY: "INVALID_PARAMETER_EMPTY",
  INVALID_PARAMETER_LESS_THAN_ZERO: "CANNOT_LESS_THAN_ZERO",
  INVALID_PARAMETER_MIN: "INVALID_PARAMETER_MIN",
  INVALID_PARAMETER_MAX: "INVALID_PARAMETER_MAX",
  INVALID_PARAMETER_INSTANCE: "INVALID_PARAMETER_INSTANCE",
  INVALID_PARAMETER_RANGE: "INVALID_PARAMETER_RANGE",
} as const;

/** How a kind of check names what it looks at, and how it complains. */
interface CheckStyle {
  validatesMissing: boolean;
  joinKeys(parent: string, name: string): string;
  createError(failure: Failure, check: Check): Error;
}

const publicStyle: CheckStyle = {
  validatesMissing: true,
  joinKeys: (_parent, name) => name,
  createError: (failure, { rule, value, key, fnName }) =>
    new RtcError({
      code: ErrorCode.INVALID_PARAMETER,
      extraCode: ErrorCodeDictionary[failure],
      fnName,
      messageParams: { key, rule, value },
    }),
};

const internalStyle: CheckStyle = {
  validatesMissing: false,
  joinKeys: (parent, name) => `${parent}.${name}`,
  createError: (failure, { rule, value, key, fnName, className }) =>
    new CoreRtcError({
      code: CoreErrorCode.INVALID_PARAMETER,
      message: composeErrorMessage({
        key: INTERNAL_TEXTS[failure],
        data: { key, rule, fnName, value },
        link: { className, fnName },
      }),
    }),
};

/** Lets only calls through whose arguments keep to the rules. The others answer a failed promise. */
export function validateApiArgs<Owner extends object, Arguments extends unknown[]>(
  rules: ArgumentRules,
): MethodWrapper<Owner, Arguments> {
  return (name, method) =>
    function (...args) {
      try {
        // The rules of a static method ask nothing of a client.
        validateArgs(this as CheckedClient, rules, args, name);
      } catch (error) {
        return Promise.reject(error);
      }
      return method.apply(this, args);
    };
}

export function validateArgs(
  client: CheckedClient,
  rules: ArgumentRules,
  args: readonly unknown[],
  fnName: string,
  className = client._name,
): void {
  checkArguments(client, rules, args, fnName, className, publicStyle);
}

/** The same for calls inside the client: failures are internal errors that name the whole way to a value. */
export function validateArgsInternal(
  client: CheckedClient,
  rules: ArgumentRules,
  args: readonly unknown[],
  fnName: string,
  className = client._name,
): void {
  try {
    checkArguments(client, rules, args, fnName, className, internalStyle);
  } catch (error) {
    loggerManager.error(error);
    throw error;
  }
}

function checkArguments(
  client: CheckedClient,
  rules: ArgumentRules,
  args: readonly unknown[],
  fnName: string,
  className: string,
  style: CheckStyle,
): void {
  for (const [index, rule] of [rules].flat().entries()) {
    checkValue(
      { rule, value: args[index], key: rule.name ?? "", fnName, className },
      client,
      style,
    );
  }
}

function checkValue(check: Check, client: CheckedClient, style: CheckStyle): void {
  const { rule, key, fnName, className } = check;
  const value = check.value === undefined ? rule.defaultValue : check.value;
  if (value === undefined) {
    if (rule.required) throw style.createError("INVALID_PARAMETER_REQUIRED", check);
    if (style.validatesMissing) rule.validate?.(value, key, fnName, className, client);
    return;
  }

  const failure = findFailure(value, rule);
  if (failure) throw style.createError(failure, { ...check, value });

  if (rule.properties && getValueType(value) === "object") {
    for (const [name, propertyRule] of Object.entries(rule.properties)) {
      const property: unknown = Reflect.get(value as object, name);
      const propertyKey = style.joinKeys(key, name);
      checkValue(
        { ...check, rule: propertyRule, value: property, key: propertyKey },
        client,
        style,
      );
    }
  }
  if (rule.arrayItem && Array.isArray(value)) {
    for (const [index, item] of value.entries()) {
      const itemKey = `${key}[${index}]`;
      checkValue({ ...check, rule: rule.arrayItem, value: item, key: itemKey }, client, style);
    }
  }
  rule.validate?.(value, key, fnName, className, client);
}

/** What is wrong with the value itself, whatever it holds. */
function findFailure(value: unknown, rule: ParameterRule): Failure | undefined {
  const { type, allowEmpty, notLessThanZero, min, max, instanceOf, values } = rule;
  if (type && ![type].flat().some((option) => isOfType(value, option)))
    return "INVALID_PARAMETER_TYPE";
  if (allowEmpty === false && isEmpty(value)) return "INVALID_PARAMETER_EMPTY";
  if (typeof value === "number") {
    if (notLessThanZero && value < 0) return "INVALID_PARAMETER_LESS_THAN_ZERO";
    if (min !== undefined && value < min) return "INVALID_PARAMETER_MIN";
    if (max !== undefined && value > max) return "INVALID_PARAMETER_MAX";
  }
  if (instanceOf && !isInstance(value, instanceOf)) return "INVALID_PARAMETER_INSTANCE";
  return values && !values.includes(value) ? "INVALID_PARAMETER_RANGE" : undefined;
}

function isOfType(value: unknown, type: TypeOption): boolean {
  if (typeof type === "function") return value instanceof type;
  return type === null ? value === null : getValueType(value) === type?.toLowerCase();
}

function isInstance(value: unknown, expected: Class | string): boolean {
  if (typeof expected === "function") return value instanceof expected;
  return (value as Partial<CheckedClient> | null)?._name === expected;
}

function isEmpty(value: unknown): boolean {
  if (typeof value === "string") return value.trim() === "";
  return value === 0 || Number.isNaN(value);
}
