import { AudioPlayer } from "./audio-player.ts";

/** Lets people hear their own microphone, and measures it before and after its plug-ins. */
export class LocalAudioPlayer extends AudioPlayer {
  protected override startMeters(): void {
    super.startMeters();
    void this.pipeline.volumeMeterAfter3A.init();
  }
}
