import { expect, it, vi } from "vitest";

import { loggerManager } from "../base/reports/logger.ts";
import type { Room } from "../room/room.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import { RemoteAudioTrack } from "./remote-audio-track.ts";

class FakeStream {
  constructor(readonly tracks: unknown[]) {}
}

it("takes the sound of somebody who is muted, so that it isn't late afterwards", async () => {
  const sink: { srcObject?: FakeStream | null } = {};
  vi.stubGlobal("MediaStream", FakeStream);
  vi.stubGlobal("Audio", function Audio() {
    return sink;
  });
  const room = {
    getLogger: () => loggerManager.createLogger({ id: "room" }),
    audioManager: {
      changeInput: (changed: RemoteAudioTrack) =>
        changed.setOutputMediaStreamTrack(changed.mediaTrack),
    },
  } as Room;
  const downlink = { userId: "anna", muteState: { audioAvailable: false } } as Downlink;
  const track = new RemoteAudioTrack(room, downlink);
  const sound = new EventTarget() as MediaStreamTrack;
  track.setOutputMediaStreamTrack(sound);
  expect(sink.srcObject).toBeUndefined();

  await track.subscribe();
  expect(sink).toMatchObject({ muted: true, srcObject: { tracks: [sound] } });
  track.close();
  expect(sink.srcObject).toBeNull();
});
