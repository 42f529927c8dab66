import { type App, type Component, createApp, defineComponent, h } from "vue";

import { provideCallContexts } from "../bindings/view-contexts.ts";

/** Puts a part of the call view into the page, with what the whole view shares with its parts. */
export function openCallView(part: Component): App {
  const view = defineComponent(() => {
    provideCallContexts();
    return () => h(part);
  });
  const app = createApp(view);
  app.mount(document.body.appendChild(document.createElement("main")));
  return app;
}
