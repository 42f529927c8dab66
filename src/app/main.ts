import "#QEPKit/basics";

import { followStoredSession } from "./account/follow-session.ts";
import { resumeSession } from "./account/sign-in.ts";
import { app } from "./app.ts";
import { ignoreStrayPresses } from "./stray-presses.ts";
import { loadAppTable } from "./languages/app-texts.ts";
import { pageLanguage } from "./languages/page-language.ts";
import { reloadForForgottenParts } from "./lost-line/forgotten-parts.ts";
import { fetchLostFiles } from "./lost-line/lost-files.ts";
import { listenNativeOpenConversation } from "./native/open-conversation.ts";
import { router } from "./router.ts";
import { installUpdateCheck } from "./reloads/update-check.ts";

void resumeSession();
followStoredSession();
installUpdateCheck();
reloadForForgottenParts();
fetchLostFiles();
listenNativeOpenConversation();
ignoreStrayPresses();

app.use(router);
try {
  // Nothing is drawn before it is known which screen it is, and that screen is there.
  await Promise.all([router.isReady(), loadAppTable(pageLanguage.value)]);
  app.mount("#app");
} catch (error) {
  console.error("The first screen could not be loaded; the page tries again.", error);
  // The script in index.html loads the page anew.
  window.dispatchEvent(new Event("app-failure"));
}
