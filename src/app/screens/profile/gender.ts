/*
 * Pairs the chat engine's gender values with labels that also serve as keys of the Profile texts;
 * a value without a label shows as nothing.
 */
import { QEPChatEngine } from "#chat-engine";

import { translate } from "../../languages/translate.ts";

const { TYPES } = QEPChatEngine.getInstance();

export const genders = [
  { value: TYPES.GENDER_MALE, label: "男" },
  { value: TYPES.GENDER_FEMALE, label: "女" },
  { value: TYPES.GENDER_UNKNOWN, label: "不显示" },
] as const;

export function showGender(gender: string | undefined): string {
  const label = genders.find(({ value }) => value === gender)?.label;
  return label ? translate(`Profile.${label}`) : "";
}
