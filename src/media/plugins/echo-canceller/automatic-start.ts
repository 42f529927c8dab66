/*
 * Starts the echo canceller when a local track is published and stops it when local audio stops,
 * both only if isWantedIn accepts the event's room.
 */
import type { QVMR } from "../../client/media-client.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import type { Room } from "../../room/room.ts";

const ECHO_CANCELLER = "AudioProcessor";

/** Lets the echo canceller work on a client's microphone where the service asks for that. */
export class AutomaticEchoCanceller {
  constructor(private readonly client: QVMR) {
    innerEmitter.on(INNER_EVENT.LOCAL_TRACK_PUBLISHED, this.handlePublished, this);
    innerEmitter.on(INNER_EVENT.LOCAL_AUDIO_STOPPED, this.handleSoundStopped, this);
  }

  destroy(): void {
    // Function and context have to match those given in the constructor, or the emitter would go
    // on calling this object.
    innerEmitter.off(INNER_EVENT.LOCAL_TRACK_PUBLISHED, this.handlePublished, this);
    innerEmitter.off(INNER_EVENT.LOCAL_AUDIO_STOPPED, this.handleSoundStopped, this);
  }

  private async handlePublished({ room }: { room: Room }): Promise<void> {
    if (!this.isWantedIn(room)) return;

    const { client } = this;
    try {
      await client.startPlugin(ECHO_CANCELLER, {});
      client._log.warn("audio processor auto start success");
    } catch (error) {
      // The start is set off by an event, with no caller here to take a rejection, so a failure
      // ends as a log entry.
      client._log.warn("audio processor auto start failed, error:", error);
    }
  }

  private handleSoundStopped({ room }: { room: Room }): void {
    if (this.isWantedIn(room)) this.client.stopPlugin(ECHO_CANCELLER).catch(() => undefined);
  }

  private isWantedIn(room: Room): boolean {
    // innerEmitter isn't bound to one client, so the room is compared by identity. A missing
    // config gives undefined, which counts as no.
    return room === this.client.room && room.scheduleResult.config?.audioProcessor === true;
  }
}
