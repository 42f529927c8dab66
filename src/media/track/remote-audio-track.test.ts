/*
 * Tests a remote audio track against a hand-made room, without a browser's media classes. One test
 * drives the switch to decoding frames through player errors, the other follows the muted audio
 * element that takes the sound while no player has begun.
 */
import { expect, it, vi } from "vitest";

import { loggerManager } from "../base/reports/logger.ts";
import type { Room } from "../room/room.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import { RemoteAudioTrack } from "./remote-audio-track.ts";

class FakeStream {
  constructor(readonly tracks: unknown[]) {}
}

function createTrack() {
  const decodePipeline: unknown[] = [];
  const enableInsertableStreams = vi.fn(async () => {});
  const room = {
    getLogger: () => loggerManager.createLogger({ id: "room" }),
    enableInsertableStreams,
    audioManager: {
      decodePipeline,
      // Hands the input on unprocessed, as the output track that the sink listens to.
      changeInput: (changed: RemoteAudioTrack) =>
        changed.setOutputMediaStreamTrack(changed.mediaTrack),
    },
  } as unknown as Room;
  const downlink = { userId: "anna", muteState: { audioAvailable: false } } as Downlink;
  return {
    track: new RemoteAudioTrack(room, downlink),
    decodePipeline,
    enableInsertableStreams,
  };
}

it("gets at the frames of a voice that can't be played, when somebody can decode them", () => {
  vi.stubGlobal("MediaError", { MEDIA_ERR_DECODE: 3 });
  const { track, decodePipeline, enableInsertableStreams } = createTrack();
  track.player.emit("error", { code: 3 });
  expect(enableInsertableStreams).not.toHaveBeenCalled();
  // Index 3 leaves holes before it, which the track's search for any decoder skips. The same error
  // now leads to insertable streams.
  decodePipeline[3] = () => undefined;
  track.player.emit("error", { code: 3 });
  expect(enableInsertableStreams).toHaveBeenCalled();
});

it("takes the sound of somebody who is muted, so that it isn't late afterwards", async () => {
  const sink: { srcObject?: FakeStream | null } = {};
  vi.stubGlobal("MediaStream", FakeStream);
  // A plain function, because an arrow function can't be called with new. The object it returns
  // replaces the new instance, so the test sees what is written to it.
  vi.stubGlobal("Audio", function Audio() {
    return sink;
  });
  const { track } = createTrack();
  const sound = new EventTarget() as MediaStreamTrack;
  track.setOutputMediaStreamTrack(sound);
  // Sound alone isn't enough: before the subscription no audio element is made.
  expect(sink.srcObject).toBeUndefined();

  await track.subscribe();
  expect(sink).toMatchObject({ muted: true, srcObject: { tracks: [sound] } });
  track.close();
  expect(sink.srcObject).toBeNull();
});
