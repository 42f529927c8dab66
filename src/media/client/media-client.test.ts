/*
 * Drives the client through its public calls against a fake room and fake voice tracks, so that no
 * network, device or service takes part. `createClient` puts a `FakeRoom` behind a client; a test
 * then plays the service by emitting room events or calling `publish`, and reads the outcome from
 * mocks on the room and the tracks. Plug-in tests read the `deeds` list instead, which keeps the
 * order of what a plug-in was told. Subscribing and playing finish asynchronously after `publish`
 * returns, so most expectations about a voice wait with `vi.waitFor`.
 */
import { Emitter } from "#common";
import { expect, test, vi } from "vitest";

import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode, ErrorCode } from "../base/errors/error-codes.ts";
import { getMuteStateFromFlag } from "../base/mute-state.ts";
import { loggerManager } from "../base/reports/logger.ts";
import type { Plugin, PluginClass, PluginCore } from "../plugins/plugin.ts";
import type { JoinParameters } from "../room/joining.ts";
import type { RoomEvents } from "../room/room-base.ts";
import type { Room } from "../room/room.ts";
import { QVMR } from "./media-client.ts";

loggerManager.setLogLevel(5);

const SHOWS = 1;
const SPEAKS = 8;
/**
 * 72 in all: the bit of `SPEAKS` stays set and 64 is added, so a change from `SPEAKS` to `MUTED`
 * doesn't take the voice away.
 */
const MUTED = 8 + 64;
const entrance = { sdkAppId: 1, userId: "ben", userSig: "secret", strRoomId: "garden" };

class FakeTrack extends Emitter<Record<string, unknown[]>> {
  isRemote = true;
  isSubscribed = false;
  isPlayCalled = false;
  player = {};
  /**
   * The flag turns true at once, before the promise resolves, so a test can tell a play that has
   * begun from one that is done.
   */
  play = vi.fn(() => {
    this.isPlayCalled = true;
    return Promise.resolve();
  });
  stop = vi.fn();
  setAudioVolume = vi.fn();
  throwIfClosed = vi.fn();

  constructor(readonly userId: string) {
    super();
  }
}

/**
 * `createClient` casts it to `Room` by way of `unknown`, so the compiler doesn't notice a missing
 * member: whatever else the client comes to use of a room must be added here by hand.
 */
class FakeRoom extends Emitter<RoomEvents> {
  isJoined = false;
  /**
   * Sends `switchRoom` down its path of leaving and entering again.
   */
  isSwitchRoomSupported = () => false;
  autoReceiveAudio = true;
  role = "anchor";
  remotePublishedUserMap = new Map<string, object>();
  audioManager = {
    updateAudioReference: () => {},
    getPCMAbortCtrlMap: new Map(),
    audioFrameEventConfigMap: new Map(),
  };
  setProxyServer = vi.fn();
  setTurnServer = vi.fn();
  unsubscribe = vi.fn(() => Promise.resolve());

  /**
   * Turns the number from `enterRoom` back into the word that `switchRole` stores, so `role` has
   * one form, which the client can read and hand to `enterRoom` again.
   */
  async join({ role }: JoinParameters, _scene: string, _frameWorkType: number): Promise<void> {
    this.isJoined = true;
    this.role = role === 21 ? "audience" : "anchor";
  }

  async switchRole(role: string): Promise<void> {
    this.role = role;
  }

  async leave(): Promise<void> {
    this.isJoined = false;
  }

  async subscribe(track: FakeTrack): Promise<void> {
    track.isSubscribed = true;
  }

  destroy(): void {
    // This is the first thing the client's own `destroy` runs into, which lets a test see that
    // nothing after it was touched.
    if (this.isJoined) throw new Error("still in the room");
  }

  getLogger() {
    return loggerManager.createLogger({ id: "room" });
  }

  /** As the service lists somebody. */
  publish(userId: string, before: number, now: number): FakeTrack {
    const known = this.remotePublishedUserMap.get(userId) as { remoteAudioTrack: FakeTrack };
    const remoteAudioTrack = known?.remoteAudioTrack ?? new FakeTrack(userId);
    const muteState = getMuteStateFromFlag(now, userId);
    this.remotePublishedUserMap.set(userId, { userId, muteState, remoteAudioTrack });
    const prevMuteState = getMuteStateFromFlag(before, userId);
    this.emit("remote-publish-state-changed", { prevMuteState, muteState, flag: now });
    return remoteAudioTrack;
  }
}

function createClient(plugins: PluginClass[] = []) {
  const room = new FakeRoom();
  const client = QVMR._create(() => room as unknown as Room, { plugins });
  return { client, room };
}

/**
 * `deeds` belongs to the class rather than to an instance, so it can still be read after the
 * client has destroyed the plug-in.
 */
function createPlugin(Name: string, alias: string) {
  const deeds: string[] = [];
  class TestPlugin implements Plugin {
    static readonly Name = Name;
    readonly disableRandomCall = Name.endsWith("Decoder");
    constructor(readonly core: PluginCore) {}
    getName = () => Name;
    getAlias = () => alias;
    /**
     * The `id` separates uses of one plug-in: `{ id: "x1" }` is written down as "start x1".
     */
    getGroup = (options: unknown) => (options as { id?: string } | undefined)?.id ?? "";
    getValidateRule = () => ({ type: "object" });
    start = (options: unknown) => deeds.push(`start ${this.getGroup(options)}`);
    update = () => {};
    stop = (options: unknown) => deeds.push(`stop ${this.getGroup(options)}`);
    destroy = () => deeds.push("destroy");
  }
  return { Plugin: TestPlugin as PluginClass, deeds };
}

test("a client in a room can't be destroyed, and goes on as before", async () => {
  const { client, room } = createClient();
  const hear = vi.fn();
  client.on("remote-user-enter", hear);
  await client.enterRoom(entrance);
  // The fake room's message, "still in the room", lacks this word, so the match also shows that
  // the error was reworded on its way out.
  expect(() => client.destroy()).toThrow("destroy");
  room.emit("peer-join", { userId: "anna", tinyId: "1", role: "anchor" });
  expect(hear).toHaveBeenCalledWith({ userId: "anna" });

  await client.exitRoom();
  client.destroy();
});

test("whoever is thrown out hears of it outside of the room", async () => {
  const { client, room } = createClient();
  await client.enterRoom(entrance);
  const told = new Promise((resolve) => {
    // `isJoined` is read inside the listener, at the moment of the event. Read after the `await`,
    // it could be false even if the event had come before the leaving.
    client.on("kicked-out", (event) => resolve({ ...event, isJoined: room.isJoined }));
  });
  room.emit("banned", "kick");
  expect(await told).toEqual({ reason: "kick", isJoined: false });
});

test("changing rooms leaves the one and enters the other as who one is by then", async () => {
  const { client, room } = createClient();
  await client.enterRoom({ ...entrance, role: "audience" });
  await client.switchRole("anchor");
  // Spied on only now, so the first entrance isn't among the recorded calls.
  const join = vi.spyOn(room, "join");
  await client.switchRoom({ strRoomId: "kitchen", userSig: "new" });
  // The stored entrance still says "audience"; 20 can only come from the role the room had after
  // `switchRole`. The user ID is carried over from the entrance, while the room and the signature
  // are the new ones.
  expect(join).toHaveBeenCalledWith(
    expect.objectContaining({ strRoomId: "kitchen", userSig: "new", userId: "ben", role: 20 }),
    "rtc",
    30,
  );
});

test("people are heard as soon as they speak, unless they were muted here", async () => {
  const { client, room } = createClient();
  await client.enterRoom(entrance);
  // Chosen before anybody speaks: 50 of 100 must reach the later voice as 0.5.
  client.setRemoteAudioVolume("*", 50);
  const voice = room.publish("anna", 0, SPEAKS);
  await vi.waitFor(() => expect(voice.setAudioVolume).toHaveBeenCalledWith(0.5));

  await client.muteRemoteAudio("*", true);
  expect(room.unsubscribe).toHaveBeenCalledWith(voice);
  // Carl comes after everybody was muted, so the mute must hold for him, and lifting it for Anna
  // alone must not make him play.
  const laterVoice = room.publish("carl", 0, SPEAKS);
  await client.muteRemoteAudio("anna", false);
  // Once when she first spoke, and once more when her mute was lifted.
  expect(voice.setAudioVolume).toHaveBeenCalledTimes(2);
  expect(laterVoice.play).not.toHaveBeenCalled();
});

test("somebody who was wanted before they had a voice is heard when they come back with one", async () => {
  const { client, room } = createClient();
  await client.enterRoom(entrance);
  room.publish("anna", 0, SHOWS);
  // She has no voice yet, so there is nothing to play; the wish has to be remembered under her
  // user ID.
  await client.muteRemoteAudio("anna", false);
  // Makes `publish` create a new track, so the wish can't have survived on the old one.
  room.remotePublishedUserMap.delete("anna");
  const voice = room.publish("anna", 0, SPEAKS);
  await vi.waitFor(() => expect(voice.setAudioVolume).toHaveBeenCalledWith(1));
});

test("whoever can't be heard again keeps nobody else silent", async () => {
  const { client, room } = createClient();
  await client.enterRoom(entrance);
  room.publish("anna", 0, SPEAKS);
  const voice = room.publish("carl", 0, SPEAKS);
  await client.muteRemoteAudio("*", true);
  // Forgets the volume set when Carl first spoke; the last expectation then proves a second start.
  voice.setAudioVolume.mockClear();
  // Only the next subscription fails. The call must report that failure and still bring back the
  // other voice.
  vi.spyOn(room, "subscribe").mockRejectedValueOnce(new Error("anna has left"));
  await expect(client.muteRemoteAudio("*", false)).rejects.toThrow("anna has left");
  await vi.waitFor(() => expect(voice.setAudioVolume).toHaveBeenCalledWith(1));
});

test("a volume that is chosen while a voice begins to play holds", async () => {
  const { client, room } = createClient();
  await client.enterRoom(entrance);
  // A flag of 0 gives the test a track that isn't playing yet, so that its `play` can be replaced
  // in time.
  const voice = room.publish("anna", 0, 0);
  // Does nothing until `play` has run and put its resolver here, which is why the test waits for
  // `isPlayCalled` before calling it.
  let begin = () => {};
  voice.play.mockImplementation(() => {
    voice.isPlayCalled = true;
    return new Promise((resolve) => (begin = resolve));
  });
  room.publish("anna", 0, SPEAKS);
  await vi.waitFor(() => expect(voice.isPlayCalled).toBe(true));
  client.setRemoteAudioVolume("anna", 0);
  begin();
  await vi.waitFor(() => expect(voice.setAudioVolume).toHaveBeenCalledTimes(2));
  // The start sets a volume as well. If it used the one from before the play began, the last call
  // would carry 1 instead of 0.
  expect(voice.setAudioVolume).toHaveBeenLastCalledWith(0);
});

test("a voice that can't be decoded starts one decoder, however often it was muted", async () => {
  const { Plugin, deeds } = createPlugin("QVMRAudioDecoder", "decoder");
  const { client, room } = createClient([Plugin]);
  await client.enterRoom(entrance);
  const voice = room.publish("anna", 0, SPEAKS);
  for (const [before, now] of [
    [SPEAKS, MUTED],
    [MUTED, SPEAKS],
    [SPEAKS, MUTED],
    [MUTED, SPEAKS],
  ]) {
    // Gives pending promise callbacks a turn between two changes, so the changes don't all arrive
    // in one go.
    await Promise.resolve();
    room.publish("anna", before, now);
  }
  // One for the first start and one for each of the two returns from `MUTED` to `SPEAKS`.
  await vi.waitFor(() => expect(voice.setAudioVolume).toHaveBeenCalledTimes(3));
  voice.emit("decode-failed");
  await Promise.resolve();
  // Were a listener added at every start and never removed, the one failure would start the
  // decoder three times.
  expect(deeds).toHaveLength(1);
});

test("stopping all uses of a plug-in leaves everything else with a similar name running", async () => {
  // The names are chosen to collide: alias "a" with ID "x1" and alias "ax" with ID "1" both read
  // "ax1" when joined, and "ax" also begins with "a". Only a comparison that keeps the two parts
  // separate passes.
  const [music, other] = [createPlugin("Music", "a"), createPlugin("Other", "ax")];
  const { client } = createClient([music.Plugin, other.Plugin]);
  await client.startPlugin("Music", { id: "x1" });
  await client.startPlugin("Other", { id: "1" });
  await client.stopPlugin("Music", { id: "*" });
  expect(music.deeds).toEqual(["start x1", "stop *"]);

  await client.startPlugin("Music", { id: "x1" });
  // The refusal proves that "Other" still counts as running, while "Music" could be started again
  // just before.
  await expect(client.startPlugin("Other", { id: "1" })).rejects.toThrow(
    "startPlugin abort: already started",
  );
  await expect(client.startPlugin("Nothing")).rejects.toMatchObject({
    code: 5998,
    message: "plugin Nothing is not found",
  });
});

test("what a plug-in begins while its client ends is ended, too", async () => {
  const { client } = createClient();
  const { Plugin, deeds } = createPlugin("Music", "a");
  const load = async () => deeds.push("file loaded");
  // `start` is an instance field, so replacing it on the installed plug-in is enough. The new one
  // finishes some turns later, after `destroy` has run.
  Object.assign(client.use({ plugin: Plugin }), { start: () => Promise.resolve().then(load) });
  const start = client.startPlugin("Music");
  client.destroy();
  await start;
  // The plug-in is destroyed at once, and again when its late start is through, because that start
  // has made something new to clean up.
  expect(deeds).toEqual(["destroy", "file loaded", "destroy"]);
});

test("the client's own plug-ins are loaded when they are called, and find the page's own files", async () => {
  const { client } = createClient();
  expect(client.hasPlugin("AudioMixer")).toBe(true);
  // Stopping what was never loaded succeeds without loading it, as the empty map shows.
  await client.stopPlugin("AudioMixer", { id: "song" });
  expect(client._plugins.size).toBe(0);
  // The refused options don't undo the loading: the plug-in stays installed afterwards.
  await expect(client.startPlugin("AudioMixer", { id: "song" })).rejects.toThrow("url or track");
  expect([...client._plugins.keys()]).toEqual(["AudioMixer"]);

  const { Plugin } = createPlugin("Music", "a");
  const plugin = client.use({ plugin: Plugin, assetsPath: "" });
  expect(plugin).toHaveProperty("core.assetsPath", expect.stringMatching(/run-time-modules$/));
});

test.each([
  ["enableAudioFrameEvent", { enable: true }, "'options.userId' is a required param"],
  ["readThoughts", {}, "experimental api readThoughts does not exist."],
])(
  "an experimental call that makes no sense fails as any other: %s",
  async (name, options, text) => {
    const { client } = createClient();
    await expect(client.callExperimentalAPI(name, options)).rejects.toMatchObject({
      code: 5000,
      message: expect.stringContaining(text) as string,
    });
  },
);

// The failure comes from the room factory inside the constructor, and must leave as the public
// error type, under the name of the public call, although `_create` was called.
test("fails with a public error when a client can't be created", () => {
  const createRoom = () => {
    throw new CoreRtcError({ code: CoreErrorCode.INVALID_PARAMETER, message: "no such mode" });
  };
  const refusal = { functionName: "create", code: ErrorCode.INVALID_PARAMETER };
  expect(() => QVMR._create(createRoom)).toThrow(expect.objectContaining(refusal));
});
