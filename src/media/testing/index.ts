import { QVMR } from "../client/media-client.ts";
import { Room } from "../room/room.ts";
import { createFakeParts } from "../room/testing/fake-parts.ts";

export { ScriptedMediaService } from "../room/testing/scripted-media-service.ts";

/** Enters real rooms of a service, and neither hears nor sends anything there. */
export function createSilentClient(): QVMR {
  return QVMR._create((options) => new Room(options, createFakeParts()));
}
