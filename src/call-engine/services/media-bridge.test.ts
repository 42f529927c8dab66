// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

import { startEngineModule } from "../testing/engine-module.ts";
import { type CloudOperations, JSQVMR } from "./media-bridge.ts";

let engine: ReturnType<typeof startEngineModule>;
let bridge: JSQVMR;

beforeEach(() => {
  engine = startEngineModule();
  // The bridge takes its cloud from the engine module while it is built, so the module must be
  // started first.
  bridge = JSQVMR.createQVMR(true);
});

/**
 * Calls the bridge as the core does, with the arguments as JSON, and checks that the callback is
 * released exactly once. A failure comes back as the list [code, message], a success as the bare
 * result.
 */
async function ask(method: keyof CloudOperations, args: unknown): Promise<unknown> {
  const callback = { onSuccess: vi.fn(), onError: vi.fn(), delete: vi.fn() };
  await bridge.callJS(method, JSON.stringify(args), callback);
  expect(callback.delete).toHaveBeenCalledOnce();
  return callback.onError.mock.calls[0] ?? callback.onSuccess.mock.calls[0]?.[0];
}

test("a user who is called like another element is shown in a view of their own", async () => {
  // Two elements share an ID and differ in their class, while "source" has neither class. Looking
  // up by ID alone would mix up the first two and find the third.
  document.body.innerHTML = `
    <div id="localVideo" class="player-container"></div>
    <div id="source"></div>
    <div id="localVideo" class="pusher-container"></div>`;
  const [player, , pusher] = document.body.children;
  const methods = { startRemoteView: vi.fn(), startLocalPreview: vi.fn() };
  Object.assign(engine.cloud, methods);

  await ask("startRemoteView", ["localVideo", "localVideo", 0]);
  await ask("startRemoteView", ["source", "source", 0]);
  // The view is the last argument of this method: place 0 of one, place 1 of two.
  await ask("startLocalPreview", ["localVideo"]);
  await ask("startLocalPreview", [true, "localVideo"]);

  expect(methods.startRemoteView.mock.calls).toEqual([
    ["localVideo", [player], 0],
    ["source", [], 0],
  ]);
  expect(methods.startLocalPreview.mock.calls).toEqual([[[pusher]], [true, [pusher]]]);
});

test("failures come with the code that says most, and no log holds a signature", async () => {
  // Both codes and a browser error are set, so that the expectations show which of them each
  // method picks.
  const failure = {
    code: 5300,
    extraCode: 5302,
    message: "no",
    originError: { name: "NotAllowed" },
  };
  const fail = () => Promise.reject(Object.assign(new Error(failure.message), failure));
  Object.assign(engine.cloud, { switchCamera: fail, startScreenShare: fail, enterRoom: vi.fn() });

  expect(await ask("switchCamera", [true])).toEqual([5300, "no"]);
  expect(await ask("startScreenShare", [])).toEqual([5302, '{"name":"NotAllowed","message":"no"}']);
  await ask("enterRoom", [{ userSig: "secret signature" }, 0]);
  expect(JSON.stringify(engine.logger.debug.mock.calls)).not.toContain("secret signature");
});

test("the core hears the media cloud's events until it lets go", () => {
  const observer = { onJSEvent: vi.fn(), delete: vi.fn() };
  bridge.bindObserver(observer);
  engine.cloud.emit("onUserAudioAvailable", "ben", true);
  engine.cloud.emit("onRecvSEIMsg", "ben", '{"stringData":"hi"}');
  // This text can't be parsed, so it ends in a warning and adds no entry to the expected calls.
  engine.cloud.emit("onRecvSEIMsg", "ben", "no JSON");
  engine.cloud.emit("onError", -2002, "refused");
  bridge.destroyQVMR();
  // Comes after the listeners are off, so of the five events emitted only three are expected.
  engine.cloud.emit("onConnectionLost");

  expect(observer.onJSEvent.mock.calls).toEqual([
    ["onUserAudioAvailable", { userId: "ben", available: true }],
    ["onReceiveSEIMessage", { message: '{"stringData":"hi","userId":"ben","data":"hi"}' }],
    ["onError", { errCode: -2002, errMsg: "refused" }],
  ]);
});
