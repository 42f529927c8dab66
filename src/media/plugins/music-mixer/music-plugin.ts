/*
 * Mixes pieces of music into what the room sends, each under an ID that the caller chooses.
 * mixedMusic holds the pieces in use and decides whether start, update, stop or a late resume has
 * any effect. knownMusic also keeps the stopped ones, so that a new start with the same ID gets
 * its MusicSource back; only destroy empties it. start opens a source, sets it up and plays it,
 * and then gives its node to the audio manager as a reference.
 */
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import { AudioKVKey, MusicKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { showAutoPlayDialog } from "../../track/players/autoplay-dialog.ts";
import type { Plugin, PluginCore } from "../plugin.ts";
import {
  musicRules,
  type MusicId,
  type StartMusicOptions,
  type UpdateMusicOptions,
} from "./music-options.ts";
import { MusicSource } from "./music-source.ts";

/** What is counted beside the other uses of the microphone's chain. */
const MUSIC_IN_CHAIN = 3;
const ALL_MUSIC = "*";

let count = 0;

/** Plays music that the others hear too, several pieces at once if wanted. */
export class AudioMixer implements Plugin {
  static readonly Name = "AudioMixer";

  private readonly log: ScopedLogger;
  private readonly mixedMusic = new Map<string, MusicSource>();
  /** Also what was stopped: a browser takes long to open a file, and only a moment to play it again. */
  private readonly knownMusic = new Map<string, MusicSource>();

  constructor(private readonly core: PluginCore) {
    this.log = core.log.createChild({ id: `ax${++count}` });
  }

  getName(): string {
    return AudioMixer.Name;
  }

  getAlias(): string {
    return "ax";
  }

  getGroup({ id }: MusicId): string {
    return id;
  }

  getValidateRule(phase: "start" | "update" | "stop"): object {
    return musicRules[phase];
  }

  async start(options: StartMusicOptions): Promise<void> {
    const { core, log, mixedMusic } = this;
    const { id, url, track } = options;
    core.validateSourceNode();
    log.info("add music source", { id, url, track: track?.label });
    // A second start for music in use changes nothing, not even its volume; that is left to
    // update.
    if (mixedMusic.has(id)) return;

    const music = this.findSource(id);
    // Entered before the first await, so that a second start meanwhile returns early and a resume
    // finds the ID. The catch below takes it out again, for example after a volume of 2, which an
    // audio element refuses with an error.
    mixedMusic.set(id, music);
    try {
      music.open(options);
      music.apply(options);
      await this.play(id, music);
    } catch (error) {
      mixedMusic.delete(id);
      music.stop();
      throw error;
    }
    if (music.node) {
      const update = {
        type: "add",
        audioReference: music.node,
        refId: getReferenceId(id),
      } as const;
      core.room.audioManager.updateAudioReference(update);
    }
    log.info(`start mix audio track ${id} success.`);
    kvStatManager.addEnum({ key: AudioKVKey.CHAIN_USE, value: MUSIC_IN_CHAIN, useUV: false });
    countOptions(options);
  }

  async update(options: UpdateMusicOptions): Promise<void> {
    const { id, operation, seekFrom } = options;
    this.log.info("update music source,", options);
    const music = this.mixedMusic.get(id);
    if (!music) {
      this.log.warn(`update music source failed, music id: ${id} not found.`);
      return;
    }

    music.apply(options);
    // Every operation pauses first. resume then plays on, and stop goes back to the beginning but
    // leaves the music in the map, ready for a resume. seekFrom comes last, so "stop" with a
    // seekFrom of 30 rests at 30 seconds if the file is that long.
    if (operation) music.pause();
    if (operation === "resume") await music.play();
    if (operation === "stop") music.seek(0);
    if (seekFrom !== undefined) music.seek(seekFrom);
    countOptions(options);
  }

  stop({ id }: MusicId): void {
    const ids = id === ALL_MUSIC ? [...this.mixedMusic.keys()] : [id];
    for (const each of ids) this.remove(each);
  }

  destroy(): void {
    this.log.info("destroy audio mixer plugin.");
    // Comes first because it also withdraws the references, which MusicSource.destroy doesn't do.
    this.stop({ id: ALL_MUSIC });
    for (const music of this.knownMusic.values()) music.destroy();
    this.knownMusic.clear();
  }

  private findSource(id: string): MusicSource {
    const { room, fileDownloader } = this.core;
    const music = this.knownMusic.get(id) ?? new MusicSource(room.audioManager.mix, fileDownloader);
    this.knownMusic.set(id, music);
    return music;
  }

  private async play(id: string, music: MusicSource): Promise<void> {
    try {
      await music.play();
    } catch (error) {
      // A NotAllowedError doesn't fail the start: the music stays entered and waits for resume.
      const { name } = error as Error;
      if (name === "NotSupportedError") {
        this.log.error("play failed, try to reload source. error:", error);
        // Points the players at a downloaded copy. If that can't be played either, the error goes
        // up to start, which undoes the entry.
        await music.reload();
        await music.play();
      } else if (name === "NotAllowedError") this.playAfterTouch(id, music);
      else throw error;
    }
  }

  /** Browsers play nothing before the user has touched the page. By then the music may have been stopped. */
  private playAfterTouch(id: string, music: MusicSource): void {
    const { qvmr, room } = this.core;
    const resume = async () => {
      if (this.mixedMusic.has(id)) await music.play();
    };
    if (!room.enableAutoPlayDialog) {
      qvmr.emit("autoplay-failed", { userId: "", mediaType: "audio", resume });
      return;
    }
    // Registered before the dialog is shown. No caller waits for this resume, so its failure is
    // logged here.
    innerEmitter.once(INNER_EVENT.AUTOPLAY_DIALOG_CLICK_CONFIRM, () => {
      resume().catch((error: unknown) => this.log.warn("music can't be resumed", error));
    });
    showAutoPlayDialog();
  }

  private remove(id: string): void {
    const music = this.mixedMusic.get(id);
    if (!music) return;

    this.log.info(`remove music source, music id: ${id}`);
    this.core.room.audioManager.updateAudioReference({ type: "remove", refId: getReferenceId(id) });
    music.stop();
    this.mixedMusic.delete(id);
  }
}

function getReferenceId(id: string): string {
  // start and remove have to arrive at the same ID, "ax-song" for "song". The prefix keeps it
  // apart from the echo canceller's own, such as "o-0".
  return `ax-${id}`;
}

function countOptions(options: object): void {
  for (const [name, key] of Object.entries(MusicKVKey)) {
    // An option given as 0 or false is not counted, just like one left out.
    if (Reflect.get(options, name)) kvStatManager.addCount({ key });
  }
}
