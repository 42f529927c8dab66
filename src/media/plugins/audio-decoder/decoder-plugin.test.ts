/*
 * Drives the decoder plug-in through a real FramePipelines, with a fake in place of the browser's
 * AudioDecoder. Each test starts voices, pushes frames through receive and looks at two things:
 * what the voice's player was given, and whether the frame came back. An undefined result means
 * the plug-in took the frame, a defined one that it passed on undecoded.
 */
import { Emitter } from "#common";
import { beforeEach, expect, test, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import { INIT } from "../../base/state-machine.ts";
import type { Room } from "../../room/room.ts";
import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";
import { FramePipelines } from "../../track/frame-pipelines.ts";
import type { RemoteAudioTrack } from "../../track/remote-audio-track.ts";
import type { PluginCore } from "../plugin.ts";
import { QVMRAudioDecoder } from "./decoder-plugin.ts";

loggerManager.setLogLevel(5);

/**
 * Index in decodePipeline at which receive looks for the plug-in's processor.
 */
const PLACE = 3;
const config = { codec: "opus", sampleRate: 48_000, numberOfChannels: 1 };

/** Hands out each frame as it came, until it is told to fail. */
class FakeDecoder {
  /**
   * Lists the decoders in the order they were made, so that the last entry is the one in use. It
   * is shared by the class and therefore emptied before each test.
   */
  static made: FakeDecoder[] = [];
  state = "unconfigured";

  constructor(private readonly handlers: { output(sound: unknown): void; error(e: Error): void }) {
    FakeDecoder.made.push(this);
  }

  configure(): void {
    this.state = "configured";
  }

  /**
   * Answers at once, not later as a real decoder does, so tests can check the player straight
   * after receive.
   */
  decode({ data }: { data: unknown }): void {
    this.handlers.output(data);
  }

  close(): void {
    this.state = "closed";
  }

  fail(): void {
    // A real decoder is closed too by the time it reports an error; closeDecoder relies on that
    // state and doesn't close it twice.
    this.state = "closed";
    this.handlers.error(new Error("broken"));
  }
}

beforeEach(() => {
  FakeDecoder.made = [];
  vi.stubGlobal("AudioDecoder", FakeDecoder);
  vi.stubGlobal(
    "EncodedAudioChunk",
    class {
      constructor(fields: object) {
        Object.assign(this, fields);
      }
    },
  );
});

/**
 * Built on a real Emitter, because the plug-in listens for INIT on the track and a test has to
 * emit it.
 */
function createVoice(userId: string) {
  const player = { setOutput: vi.fn(), write: vi.fn() };
  const fields = { userId, streamType: "main", player };
  return Object.assign(new Emitter(), fields) as RemoteAudioTrack & typeof fields;
}

function createPlugin() {
  const audioManager = new FramePipelines({ enableInsertableStreams: vi.fn() } as unknown as Room);
  const clearStarted = vi.fn();
  const core = {
    room: { audioManager },
    log: loggerManager.createLogger({ id: "room" }),
    clearStarted,
  } as unknown as PluginCore;
  const plugin = new QVMRAudioDecoder(core);
  const receive = (track: RemoteAudioTrack, data: string) => {
    const frame = { data, timestamp: 0 } as unknown as EncodedFrame;
    const processor = audioManager.decodePipeline[PLACE];
    // Without a processor the frame comes back as it is, just as when the plug-in declines it.
    return processor ? processor({ frame, track }) : frame;
  };
  return { plugin, receive, clearStarted };
}

// Anna ends through her track's INIT event and Ben through stop. Between the two, the shared
// processor must stay in place for Ben while it lets Anna's frames pass.
test("each voice is decoded until its own end, whatever becomes of the others", () => {
  const { plugin, receive, clearStarted } = createPlugin();
  const [anna, ben] = [createVoice("anna"), createVoice("ben")];
  for (const track of [anna, ben]) plugin.start({ track, type: "auto", config });

  expect(receive(anna, "hello")).toBeUndefined();
  expect(anna.player.write).toHaveBeenCalledWith("hello");
  anna.emit(INIT, "subscribed");
  expect(clearStarted).toHaveBeenCalledWith(plugin, "annamain");
  expect(receive(anna, "again")).toBeDefined();

  expect(receive(ben, "hi")).toBeUndefined();
  expect(ben.player.write).toHaveBeenCalledWith("hi");
  plugin.stop({ track: ben });
  expect(receive(ben, "bye")).toBeDefined();
});

// Each of the six rounds decodes one frame and then fails, which makes one first decoder and five
// replacements. The sixth failure brings no new one, so "lost" never reaches the player and the
// writes stay at six.
test("a decoder that fails is replaced five times", () => {
  const { plugin, receive } = createPlugin();
  const track = createVoice("anna");
  plugin.start({ track, type: "auto", config });
  for (let failures = 0; failures < 6; failures++) {
    receive(track, "hello");
    FakeDecoder.made.at(-1)!.fail();
  }
  receive(track, "lost");
  expect(FakeDecoder.made).toHaveLength(6);
  expect(track.player.write).toHaveBeenCalledTimes(6);

  // No decoder is left at this point, so the mock starts a new one and doesn't cause a failure.
  plugin.update({ track, type: "mock", config });
  receive(track, "back");
  expect(track.player.write).toHaveBeenLastCalledWith("back");
});
