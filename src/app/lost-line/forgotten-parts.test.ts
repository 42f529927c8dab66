// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

import { ignoreLostPart, reloadForForgottenParts } from "./forgotten-parts.ts";

/** As a browser tells it that never asks again: no import of this address succeeds here. */
function lose(file: string): Error {
  const payload = new Error(`error loading dynamically imported module: ${file}`);
  window.dispatchEvent(Object.assign(new Event("vite:preloadError"), { payload }));
  return payload;
}

test("a part that somebody needs begins the page anew, and one that was only fetched ahead doesn't", async () => {
  const [needed, ahead] = ["https://a.example/search.js", "https://a.example/menu.js"];
  // Each address is answered with status 200 while its import still fails, which is what
  // isForgotten takes for a forgotten part.
  const request = vi.fn(async (_address: string) => new Response());
  vi.stubGlobal("fetch", request);
  const reload = vi.spyOn(location, "reload").mockReturnValue();
  reloadForForgottenParts();

  // Marking the failure after its event is early enough: the listener looks at harmlessFailures
  // only once untilLineIsBack has ended.
  ignoreLostPart(lose(ahead));
  lose(needed);
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce(), 5_000);
  const addresses = request.mock.calls.map(([address]) => address);
  expect(addresses).toContain(needed);
  // A harmless failure ends the check before isForgotten, so its address is never requested.
  expect(addresses).not.toContain(ahead);
});
