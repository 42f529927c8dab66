import { QEPStore } from "#chat-engine";

/** Who shows others what they have read is shown the same. */
export function shouldRequestReadReceipt(): boolean {
  return Boolean(QEPStore.getInstance().getData("user", "displayMessageReadReceipt"));
}
