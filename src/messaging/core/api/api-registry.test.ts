/*
 * Exercises the registry through the map of operations, the way an application calls it. Handlers
 * are small stand-alone objects, and errors are recognised by their code or text. `ChatCore` is
 * shared by all tests, so its store and log are renewed before each one together with the
 * registry.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../client-hub.ts";
import { SSOLogModule } from "../report-log/report-log.ts";
import { ApiManager } from "./api-registry.ts";

/**
 * Looser than the real client type, so that the tests can pass arguments the compiler would
 * otherwise refuse.
 */
type Operations = Record<string, (...args: unknown[]) => unknown>;

let registry: ApiManager;
let client: Operations;

beforeEach(() => {
  // Removes the login that an earlier test may have stored; otherwise the check for a logged-in
  // user would pass too early.
  ChatCore.store.clear();
  ChatCore.ssoLog = new SSOLogModule();
  ChatCore.ssoLog.setLogLevel(4);
  registry = new ApiManager();
  client = registry.getApiMap() as unknown as Operations;
});

test("wrong calls throw at once and reach no handler", () => {
  const login = vi.fn();
  const text = { required: true, rules: ["string"], allowEmpty: false };
  // Answers `true` or a text; the text then appears in the error message.
  const isGreeting = (value: string) => value === "hello" || "not a greeting";
  registry.registerApi({ apiName: "login", context: { login } });
  // Both operations end in the same mock, so one counter shows whether either of them got through.
  registry.registerApi({ apiName: "greet", context: { login }, methodName: "login" });
  registry.registerValidateConfig({
    params: {
      login: { userID: text, userSig: text },
      greet: [
        { key: "word", rules: ["string", "number"], customValidator: isGreeting },
        { key: "names", rules: ["array"], allowEmpty: false },
      ],
    },
  });

  // Blank text counts as empty, and so does an array holding only blank text. The third call lacks
  // `userSig` too but fails on the type of `userID`, so parameters are checked in turn.
  const calls: [string, unknown[], string][] = [
    ["login", [], '[login] Missing required params: "userID"'],
    ["login", [{ userID: " ", userSig: "s" }], "userID can not be empty."],
    ["login", [{ userID: 5 }], "[userID] must be type of String, received type: number."],
    ["greet", [null], "[word] must be type of String/Number, received type: null."],
    ["greet", ["bye"], "[word] custom validation failed: not a greeting"],
    ["greet", ["hello", []], "names can not be empty."],
    ["greet", ["hello", [" "]], "names can not be empty."],
  ];
  for (const [name, args, errorMessage] of calls) {
    // The call is expected to throw directly, not to answer with a rejected promise.
    expect(() => client[name](...args)).toThrow(expect.objectContaining({ errorMessage }));
  }
  expect(login).not.toHaveBeenCalled();
  // `names` is not required: leaving it out passes, though an empty array does not.
  client.greet("hello");
  client.login({ userID: "ann", userSig: "s" });
  expect(login).toHaveBeenCalledTimes(2);
});

test("the login rule holds for the operation's name, whatever its method is called", () => {
  const context = { getFriendListFromCache: () => ["bob"] };
  const methodName = "getFriendListFromCache";
  registry.registerApi({ apiName: "getFriendList", context, methodName });
  registry.registerValidateConfig({ auth: { getFriendList: true } });
  expect(() => client.getFriendList()).toThrow(expect.objectContaining({ code: 2024 }));
  // The same function works after this, because the login state is looked up at each call.
  ChatCore.store.set("login", { isLoggedIn: true });
  expect(client.getFriendList()).toEqual(["bob"]);
});

test("the first handler that takes the arguments runs, and a call that none takes fails", () => {
  const matcher = (type: string) => (args: readonly unknown[]) => args[0] === type;
  for (const type of ["text", "image"]) {
    const context = { sendMessage: () => `sent as ${type}` };
    registry.registerApi({ apiName: "sendMessage", context, matcher: matcher(type) });
  }
  // The handler for `text` was registered first but declines, so the search goes on to the second.
  // For `video` both decline.
  expect(client.sendMessage("image")).toBe("sent as image");
  expect(() => client.sendMessage("video")).toThrow(expect.objectContaining({ code: 2905 }));
});

test("what a handler adds for the log stays there, and secrets go nowhere", async () => {
  const info = vi.spyOn(ChatCore.ssoLog as SSOLogModule, "info");
  const debug = vi.spyOn(ChatCore.ssoLog as SSOLogModule, "debug");
  const answer = { code: 0, successLog: { message: "as ann", moreMessage: "" } };
  registry.registerApi({ apiName: "login", context: { login: async () => answer } });

  expect(await client.login({ userID: "ann", userSig: "a secret" })).toEqual({ code: 0 });
  // The space at the end comes from the empty `moreMessage`, which the log line still appends.
  expect(info.mock.lastCall?.[1]).toBe("login success as ann ");
  const longPollingKey = "a secret";
  registry.registerExperimentalAPI("poll", { poll: () => {} });
  client.callExperimentalAPI("poll", { groupID: "show", longPollingKey });
  expect(debug.mock.lastCall?.[1]).toContain("show");
  // Covers all recorded calls of both spies, and thus both secret parameters. The check for `show`
  // above proves that the other parameters do get logged.
  expect(JSON.stringify([info.mock.calls, debug.mock.calls])).not.toContain("a secret");
});

test("experimental operations are called by name, and an unknown one rejects", async () => {
  registry.registerExperimentalAPI("double", { double: (value: number) => value * 2 });
  expect(client.callExperimentalAPI("double", 4)).toBe(8);
  // An unknown name gives a rejected promise instead of a direct throw, unlike a registered
  // operation that no handler takes.
  await expect(client.callExperimentalAPI("triple", 4)).rejects.toMatchObject({ code: 2905 });
  // Works without registration, since the registry falls back to the experimental operations it
  // brings itself.
  expect(client.callExperimentalAPI("statQEPKeyFeatures", { code: 205 })).toBeUndefined();
});
