/**
 * What the app needs before there is a chat: the look of every screen, the layout, and toasts. Loads no
 * engine, so the login screen is there at once.
 */
import { isH5 } from "#common";

import { followColumns } from "../page/columns.ts";
import "../styles/tokens.css";
import "../styles/base.css";
import "../styles/controls.css";

if (typeof document !== "undefined") {
  // Styles give fingers more room than a mouse.
  document.documentElement.dataset.layout = isH5 ? "h5" : "pc";
  if (!isH5) followColumns();
}

export { default as LoadingSpinner } from "../common/LoadingSpinner.vue";
export { isH5, isMobile, isPC } from "#common";
export { useLayer } from "../common/use-layer.ts";
export { showToast } from "../common/toast/show-toast.ts";
export { ToastType } from "../shared/constants.ts";
