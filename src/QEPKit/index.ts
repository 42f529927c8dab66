/** The chat, conversation and contact screens, and the small components that every screen of the app uses. */
import "./styles/tokens.css";
import "./styles/base.css";
import "./styles/controls.css";
import { isH5 } from "./page/layout-flags.ts";

// Styles give fingers more room than a mouse.
if (typeof document !== "undefined") document.documentElement.dataset.layout = isH5 ? "h5" : "pc";

export { QEPChatKit } from "./kit.ts";
export { kitComponents } from "./kit-components.ts";
export { default as ChatScreen } from "./components/QEPChat/ChatScreen.vue";
export { default as ConversationScreen } from "./components/QEPConversation/ConversationScreen.vue";
export { default as ContactScreen } from "./components/QEPContact/ContactScreen.vue";
export { default as CommonAvatar } from "./common/CommonAvatar.vue";
export { default as CommonBottomPopup } from "./common/CommonBottomPopup.vue";
export { default as CommonDialog } from "./common/CommonDialog.vue";
export { default as CommonDrawer } from "./common/CommonDrawer.vue";
export { default as CommonOverlay } from "./common/CommonOverlay.vue";
export { default as DatePicker } from "./common/date-picker/DatePicker.vue";
export { default as Icon } from "./common/Icon.vue";
export { default as LoadingSpinner } from "./common/LoadingSpinner.vue";
export { showToast } from "./common/toast/show-toast.ts";
export { useLayer } from "./common/use-layer.ts";
export { loadKitLanguages } from "./languages/index.ts";
export type { KitLanguage, LanguageTable } from "./languages/index.ts";
export { isConfirmingEnter } from "./page/confirming-enter.ts";
export { isH5, isMobile, isPC } from "./page/layout-flags.ts";
export { openAddress } from "./page/open-address.ts";
export { provideAppServices } from "./shared/app-services.ts";
export type { AppServices } from "./shared/app-services.ts";
export { ToastType } from "./shared/constants.ts";
export { markTaskDone } from "./shared/onboarding-tasks.ts";
export { translate } from "./shared/translate.ts";
export { useStoreKey } from "./shared/use-store-key.ts";
