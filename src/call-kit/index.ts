/** The call screens and the call service behind them. */
import type { Component } from "vue";

import { ChatCombine } from "./chat-link.ts";
import type { CallKitLanguage } from "./constants.ts";

export type { CallKitLanguage };

/**
 * Joins calls to the chat. The screens come later: `showCallKit` puts them into the page, where they stay, and ends
 * once they are there; with `setLanguage` the app says what they speak. `tellNotReady` is for whoever wants to call before
 * that was possible. Reports of use go to `reportAddress`, if there is one. Answers how to end a call before its user logs
 * out.
 */
export function startCallKit(
  showCallKit: (
    callKit: Component,
    setLanguage: (language: CallKitLanguage) => void,
  ) => Promise<void>,
  tellNotReady: () => void,
  reportAddress: string,
): () => Promise<void> {
  const chatLink = new ChatCombine(async () => {
    const { CallService, createCallEngine, QEPCallKit } = await import("./call-kit.ts");
    const service = CallService.getInstance((options) =>
      createCallEngine({ ...options, reportAddress }),
    );
    await showCallKit(QEPCallKit, (language) => service.settings.setLanguage(language));
    return service;
  }, tellNotReady);
  return () => chatLink.handleLogout();
}
