/** The call screens and the call service behind them. */
import type { Component } from "vue";

import { ChatCombine } from "./chat-link.ts";

/**
 * Joins calls to the chat. The screens come later: `showCallKit` puts them into the page, where they stay, and ends
 * once they are there. Answers how to end a call before its user logs out.
 */
export function startCallKit(
  showCallKit: (callKit: Component) => Promise<void>,
): () => Promise<void> {
  const chatLink = new ChatCombine(async () => {
    const { CallService, createCallEngine, QEPCallKit } = await import("./call-kit.ts");
    const service = CallService.getInstance(createCallEngine);
    await showCallKit(QEPCallKit);
    return service;
  });
  return () => chatLink.handleLogout();
}
