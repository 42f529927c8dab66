import { isRecord, parseRecord, type JsonRecord } from "#common";

import { isLocalStorageAvailable } from "../local-storage.ts";

/** Where the page may keep help texts for errors. */
export const QVMR_ERROR_ASSISTANCE = "qvmr_error_assistance";

/** The page may fill these itself. */
interface AssistanceSlots {
  /** Localized texts by the key of the message. */
  QVMR_ERROR_INFO?: JsonRecord;
  /** The names of the pages that explain the failures. */
  QVMR_ERROR_LINK?: JsonRecord;
}

export interface ErrorAssistance {
  getInfo(key: string): string;
  getPage(key: string): string;
}

/** The help that the page has for errors, if any. */
export function loadErrorAssistance(): ErrorAssistance | undefined {
  const slots = globalThis as AssistanceSlots;
  if (!slots.QVMR_ERROR_INFO || !slots.QVMR_ERROR_LINK) Object.assign(slots, readStoredTables());

  const { QVMR_ERROR_INFO: info, QVMR_ERROR_LINK: pages } = slots;
  if (!info || !pages) return undefined;
  return { getInfo: (key) => getText(info, key), getPage: (key) => getText(pages, key) };
}

function readStoredTables(): AssistanceSlots | undefined {
  if (!isLocalStorageAvailable()) return undefined;

  const { message } = parseRecord(localStorage.getItem(QVMR_ERROR_ASSISTANCE)) ?? {};
  const { QVMR_ERROR_INFO, QVMR_ERROR_LINK } = parseRecord(message) ?? {};
  if (!isRecord(QVMR_ERROR_INFO) || !isRecord(QVMR_ERROR_LINK)) return undefined;
  return { QVMR_ERROR_INFO, QVMR_ERROR_LINK };
}

function getText(texts: JsonRecord, key: string): string {
  const text = Object.hasOwn(texts, key) ? texts[key] : undefined;
  return typeof text === "string" ? text : "";
}
