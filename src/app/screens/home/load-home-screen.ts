import type { Component } from "vue";

import { loadChat } from "../../account/sign-in.ts";

let loading: Promise<Component> | undefined;

/** Loads the home screen with all that it needs, once. */
export async function loadHomeScreen(): Promise<Component> {
  try {
    return await (loading ??= load());
  } catch (error) {
    loading = undefined;
    throw error;
  }
}

async function load(): Promise<Component> {
  const [{ default: HomeScreen }, { startKit }] = await Promise.all([
    import("./HomeScreen.vue"),
    import("../../start-kit.ts"),
    loadChat(),
  ]);
  await startKit();
  return HomeScreen;
}
