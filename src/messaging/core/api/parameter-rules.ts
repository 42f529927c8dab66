/*
 * Checks the arguments of an operation against declared rules and throws at the first value that
 * breaks one. A list of rules is matched to the arguments by index, an object of rules to the
 * fields of the first argument. Both ways end in `checkValue`, which tests presence, kind,
 * emptiness and the custom validator in that order, so the validator only sees values of an
 * expected kind.
 */
import { ChatError } from "../errors/chat-error.ts";
import { getType } from "../utils/value-kinds.ts";

interface ParameterRule {
  readonly required?: boolean;
  /** The kinds that the value may have: "string", "number", "array" … */
  readonly rules: readonly string[];
  /**
   * Only an explicit false forbids blank values; when this is left out they pass.
   */
  readonly allowEmpty?: boolean;
  /** Answers true, or what is wrong. */
  readonly customValidator?: (value: never) => unknown;
}

/** Rules for the fields of the first argument, or for the arguments one by one. */
export type ParameterRules =
  | Readonly<Record<string, ParameterRule>>
  | readonly (ParameterRule & { readonly key: string })[];

/** Throws a `ChatError` for the first argument that breaks its rule. */
export function validateParameters(
  rules: ParameterRules | undefined,
  args: readonly unknown[],
  operation: string,
): void {
  if (!rules) return;

  if (isByPosition(rules)) {
    rules.forEach((rule, index) => checkValue(rule, args[index], rule.key, operation));
    return;
  }
  // A call without arguments counts as one with no fields, so a required field is reported by its
  // name.
  const options = (args[0] ?? {}) as Readonly<Record<string, unknown>>;
  for (const [key, rule] of Object.entries(rules)) checkValue(rule, options[key], key, operation);
}

function isByPosition(
  rules: ParameterRules,
): rules is readonly (ParameterRule & { readonly key: string })[] {
  return Array.isArray(rules);
}

function checkValue(rule: ParameterRule, value: unknown, key: string, operation: string): void {
  const fail = (message: string) => {
    throw new ChatError({ functionName: operation, message });
  };
  // Null is not caught here: it goes on to the check of its kind.
  if (value === undefined) {
    if (rule.required) fail(`[${operation}] Missing required params: "${key}"`);
    return;
  }

  const kind = getType(value);
  if (!rule.rules.includes(kind)) {
    const expected = rule.rules.map((name) => name[0].toUpperCase() + name.slice(1)).join("/");
    fail(`[${key}] must be type of ${expected}, received type: ${kind}.`);
  }
  if (rule.allowEmpty === false && isBlank(value)) fail(`${key} can not be empty.`);

  const verdict = rule.customValidator ? rule.customValidator(value as never) : true;
  // Only true itself passes. A text becomes the reason in the message, and a falsy verdict reads
  // "Invalid value".
  if (verdict !== true) {
    fail(`[${key}] custom validation failed: ${String(verdict || "Invalid value")}`);
  }
}

function isBlank(value: unknown): boolean {
  // For a list the first element decides: [" "] is blank, ["a", ""] is not.
  return Array.isArray(value) ? value.length === 0 || isBlankText(value[0]) : isBlankText(value);
}

function isBlankText(value: unknown): boolean {
  return typeof value === "string" && value.trim() === "";
}
