import { AudioPlayer } from "./audio-player.ts";

/** Plays what another person says. */
export class RemoteAudioPlayer extends AudioPlayer {}
