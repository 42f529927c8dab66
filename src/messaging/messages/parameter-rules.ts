/*
 * Holds the parameter rules of the message operations as plain data, built from a few reusable
 * records. The auth part lists operations by name, and the params part describes their arguments:
 * by field name for the create operations, and as a list in argument order for sendMessage. Custom
 * validators refine a shared record after it has been spread into a new object.
 */
import type { ValidateConfig } from "../core/api/api-registry.ts";
import { TYPES } from "../core/constants/public-types.ts";

/**
 * These records are shared by several operations; extend one by spreading it, since a change in
 * place would reach every user of it.
 */
export const REQUIRED_TEXT = { required: true, rules: ["string"], allowEmpty: false };
export const OPTIONAL_TEXT = { required: false, rules: ["string"], allowEmpty: false };
export const REQUIRED_RECORD = { required: true, rules: ["object"], allowEmpty: false };
export const OPTIONAL_RECORD = { required: false, rules: ["object"], allowEmpty: false };
export const REQUIRED_LIST = { required: true, rules: ["array"], allowEmpty: false };
/** An empty text is as good as none. */
export const ANY_TEXT = { required: false, rules: ["string"], allowEmpty: true };
export const ANY_NUMBER = { required: false, rules: ["number"], allowEmpty: true };

/** What is checked at the call of each message operation. */
export const messageRules: ValidateConfig = {
  auth: { createCustomMessage: true, sendMessage: true, modifyMessage: true },
  params: {
    createTextMessage: {
      to: REQUIRED_TEXT,
      conversationType: {
        ...REQUIRED_TEXT,
        // Yields true when the type begins with a known conversation type, and otherwise the error
        // text.
        customValidator: (type: string) =>
          [TYPES.CONV_C2C, TYPES.CONV_GROUP].some((known) => type.startsWith(known)) ||
          "conversationType is invalid.",
      },
      payload: {
        ...REQUIRED_RECORD,
        // An empty text and a value that is no string both make the left side false, so the error
        // text is returned.
        customValidator: ({ text }: { text?: unknown }) =>
          (typeof text === "string" && text.length > 0) || "payload.text must be a string",
      },
    },
    createCustomMessage: {
      to: REQUIRED_TEXT,
      conversationType: REQUIRED_TEXT,
      payload: REQUIRED_RECORD,
      cloudCustomData: OPTIONAL_TEXT,
      priority: OPTIONAL_TEXT,
      customModerationConfigurationID: OPTIONAL_TEXT,
    },
    sendMessage: [
      { key: "message", ...REQUIRED_RECORD },
      { key: "options", ...OPTIONAL_RECORD },
    ],
  },
};
