/*
 * Reads single settings from the shared store, with a fallback while they are unset.
 */
import { ChatCore } from "../client-hub.ts";

export function getCurrentUserID(): string {
  return ChatCore.store.get("login")?.userId ?? "";
}

export function isUnlimitedAVChatRoom(): boolean {
  return ChatCore.store.get("instance")?.unlimitedAVChatRoom ?? false;
}
