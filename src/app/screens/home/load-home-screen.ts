import type { Component } from "vue";

import { loadChat } from "../../account/sign-in.ts";
import { loadOnce } from "../../load-once.ts";

/** Loads the home screen with all that it needs. */
export const loadHomeScreen = loadOnce(async (): Promise<Component> => {
  const [{ default: HomeScreen }, { startKit }] = await Promise.all([
    import("./HomeScreen.vue"),
    import("../../start-kit.ts"),
    loadChat(),
  ]);
  await startKit();
  return HomeScreen;
});
