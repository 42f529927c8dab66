import { loadChat } from "../account/sign-in.ts";

let isListening = false;

/** Opens the conversation of a push notice that the user has tapped. */
export function listenNativeOpenConversation(): void {
  if (isListening || typeof window === "undefined") return;

  isListening = true;
  window.addEventListener("zorvik:openConversation", (event) => {
    const { detail } = event as CustomEvent<{ readonly conversationID?: string } | null>;
    if (detail?.conversationID) void openConversation(detail.conversationID);
  });
}

async function openConversation(conversationID: string): Promise<void> {
  try {
    // The tap may have started the app.
    const [{ requireImReady }, { QEPConversationService }] = await Promise.all([
      loadChat(),
      import("#chat-engine"),
    ]);
    await requireImReady();
    await QEPConversationService.getInstance().switchConversation(conversationID);
  } catch (error) {
    console.warn("[native-push] open conversation failed:", error);
  }
}
