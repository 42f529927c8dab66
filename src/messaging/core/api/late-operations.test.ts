/*
 * Checks that operations whose code is loaded on demand keep the rules of ordinary ones: login and
 * arguments are tested at the call, the first matching handler runs, and one load serves the calls
 * that wait for it. The tests call through the registry's shared map and count the runs of a mock
 * loader. Registry and store outlive a single test, so both are set up anew before each.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../client-hub.ts";
import { SSOLogModule } from "../report-log/report-log.ts";
import { ApiManager, registerApi, registerValidateConfig } from "./api-registry.ts";
import { registerLateApi } from "./late-operations.ts";

const registry = ApiManager.getInstance();
/**
 * Taken once, before anything is registered: the tests rely on this same map showing what is
 * registered after a reset.
 */
const client = registry.getApiMap() as unknown as Record<
  "translate" | "detect",
  (...args: unknown[]) => Promise<unknown>
>;
const translator = {
  translate: async ({ text }: { text: string }) => `${text} in French`,
  detect: async () => "English",
};
const load = vi.fn(async () => translator);

beforeEach(() => {
  registry.reset();
  ChatCore.store.clear();
  ChatCore.store.set("login", { isLoggedIn: true, userId: "ann" });
  ChatCore.ssoLog = new SSOLogModule();
  ChatCore.ssoLog.setLogLevel(4);
  // This forgets the counted calls but keeps the implementation, so `load` still gives the
  // translator.
  load.mockClear();
  registerLateApi({ apiNames: ["translate", "detect"], load });
  registerValidateConfig({
    auth: { translate: true },
    params: { translate: { text: { required: true, rules: ["string"] } } },
  });
});

test("the code comes with the first call that may run, once for all operations", async () => {
  // The checks throw at the call itself and not through the promise, hence the wrapping function.
  expect(() => client.translate({})).toThrow('[translate] Missing required params: "text"');
  ChatCore.store.set("login", { isLoggedIn: false });
  expect(() => client.translate({ text: "yes" })).toThrow(expect.objectContaining({ code: 2024 }));
  expect(load).not.toHaveBeenCalled();

  ChatCore.store.set("login", { isLoggedIn: true });
  const answers = await Promise.all([client.translate({ text: "yes" }), client.detect()]);
  expect(answers).toEqual(["yes in French", "English"]);
  await client.detect();
  expect(load).toHaveBeenCalledTimes(1);
});

test("the first handler that takes the arguments runs, whether its code is there or not", async () => {
  // The `detect` of the setup has no matcher and would take every word before the handlers below.
  registry.reset();
  const takes = (word: string) => (args: readonly unknown[]) => args[0] === word;
  const at = (place: string) => ({ detect: async () => place });
  registerApi({ apiName: "detect", context: at("first"), matcher: takes("a") });
  registerLateApi({ apiNames: ["detect"], load: async () => at("second"), matcher: takes("b") });
  registerApi({ apiName: "detect", context: at("third") });
  expect(await Promise.all(["a", "b", "c"].map((word) => client.detect(word)))).toEqual([
    "first",
    "second",
    "third",
  ]);
});

test("code that does not come fails the calls that wait for it, and is asked for again", async () => {
  load.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  // Both calls wait for the same rejected load, so these two failures and the later retry make two
  // loads.
  const calls = await Promise.allSettled([client.detect(), client.translate({ text: "yes" })]);
  for (const call of calls) {
    const reason = expect.objectContaining({ name: "ChatError", code: 2800 });
    expect(call).toEqual({ status: "rejected", reason });
  }
  expect(await client.detect()).toBe("English");
  expect(load).toHaveBeenCalledTimes(2);
});

test("what somebody has asked for does not happen in the name of the next user", async () => {
  const translate = vi.spyOn(translator, "translate");
  const answer = client.translate({ text: "yes" });
  // The first call has noted "ann" and still waits for the load when the user changes.
  ChatCore.store.set("login", { userId: "bob" });
  await expect(answer).rejects.toMatchObject({ code: 2024 });
  expect(translate).not.toHaveBeenCalled();
});
