import "#QEPKit/basics";

import { resumeSession } from "./account/sign-in.ts";
import { app } from "./app.ts";
import { router } from "./router.ts";

void resumeSession();

app.use(router);
// Nothing is drawn before it is known which screen it is.
await router.isReady();
app.mount("#app");
