/** The chat, conversation and contact screens, and the small components that every screen of the app uses. */
import { loadUntilThere, loadWhenShown } from "./shared/load-when-shown.ts";

export * from "./basics/index.ts";
export { QEPChatKit } from "./kit.ts";
export { kitComponents } from "./kit-components.ts";
export { default as ChatScreen } from "./components/QEPChat/ChatScreen.vue";
export { findReadingPlace } from "./components/QEPChat/message-list/reading-place.ts";
export { default as ArrivalStatus } from "./components/QEPConversation/ArrivalStatus.vue";
export { isWorthTelling } from "./components/QEPConversation/worth-telling.ts";
export { default as ConversationScreen } from "./components/QEPConversation/ConversationScreen.vue";
export { default as ContactScreen } from "./components/QEPContact/ContactScreen.vue";
export { default as GroupScreen } from "./components/QEPGroup/GroupScreen.vue";
export { default as SearchScreen } from "./components/QEPSearch/SearchScreen.vue";
export { default as CommonAvatar } from "./common/CommonAvatar.vue";
export { default as CommonBottomPopup } from "./common/CommonBottomPopup.vue";
export { default as CommonDialog } from "./common/CommonDialog.vue";
export { default as PageBar } from "./common/PageBar.vue";
export { default as UnreadBadge } from "./common/UnreadBadge.vue";
export { closeOnBack, stayOnBack } from "./page/close-on-back.ts";
export { isSavingFiles } from "./page/download-file.ts";
export { provideAppServices } from "./shared/app-services.ts";
export { showFailure } from "./shared/failure-texts.ts";
/**
 * Both are imported above and exported here in a second step, because loadWhenShown is also called
 * below: an "export … from" would pass it on without making it usable in this module.
 */
export { loadUntilThere, loadWhenShown };
export { markTaskDone } from "./shared/onboarding-tasks.ts";
export { useStoreKey } from "./shared/use-store-key.ts";

/**
 * The path stands in an import() inside a function, so the calendar is no static dependency of
 * this module. Exported like the screens above, it would be loaded along with them by whoever
 * imports anything from here. The wrapper is created once, when this module is first evaluated,
 * and all importers share that one component; creating it anew inside a render would give Vue a
 * different component each time and remount it.
 */
export const DatePicker = loadWhenShown(() => import("./common/date-picker/DatePicker.vue"));

/** The parts of the screens that a page fetches when it is at rest. */
export const loadLateParts = () => import("./late-parts.ts");
