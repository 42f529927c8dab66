import { ErrorCode, ErrorCodeDictionary } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import type { RemoteMuteState } from "../base/mute-state.ts";
import { INIT } from "../base/state-machine.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { RemoteAudioTrack } from "../track/remote-audio-track.ts";
import type { QVMR } from "./media-client.ts";
import { getRemoteReferenceId, updateRemoteAudioPlayOption } from "./play-options.ts";

const EVERYBODY = "*";
const UNCHANGED_VOLUME = 100;
const DECODER_PLUGIN = "QVMRAudioDecoder";
const DECODER_OPTIONS = {
  type: "auto",
  config: { codec: "opus", sampleRate: 48_000, numberOfChannels: 1 },
};

/** Who is heard, and how loud. What was said of everybody holds for those who come later, too. */
export class RemoteAudio {
  /** By user. Whoever leaves and comes back has another track, which isn't started. */
  private readonly startedTracks = new Map<string, RemoteAudioTrack>();
  private readonly muteWishes = new Map<string, { readonly isMuted: boolean }>();
  private readonly volumes = new Map<string, number>();
  private readonly watchedTracks = new WeakSet<RemoteAudioTrack>();
  private readonly tracksWithDecoder = new WeakSet<RemoteAudioTrack>();

  constructor(private readonly client: QVMR) {}

  async mute(userId: string, isMuted: boolean): Promise<void> {
    // Who was named before counts among all from now on.
    if (userId === EVERYBODY) this.muteWishes.clear();
    const wish = { isMuted };
    this.muteWishes.set(userId, wish);
    try {
      if (isMuted) await this.client._stopRemoteAudio({ userId });
      else if (userId !== EVERYBODY) await this.startUnlessStarted(userId);
      else {
        // At once: whoever leaves at this moment must not keep the others silent.
        const speakers = this.publishers.filter(({ muteState }) => muteState.hasAudio);
        await Promise.all(speakers.map((speaker) => this.startUnlessStarted(speaker.userId)));
      }
    } catch (error) {
      const isNewest = this.muteWishes.get(userId) === wish;
      if (isNewest && !isRefused(error)) this.muteWishes.delete(userId);
      throw error;
    }
  }

  setVolume(userId: string, volume: number): void {
    if (userId === EVERYBODY) {
      for (const id of this.volumes.keys()) this.volumes.set(id, volume);
    }
    if (userId) this.volumes.set(userId, volume);

    const isMeant = (id: string) => userId === EVERYBODY || id === userId;
    for (const { userId: id, remoteAudioTrack } of this.publishers) {
      if (!isMeant(id)) continue;
      this.volumes.set(id, volume);
      if (remoteAudioTrack.isSubscribed) {
        void updateRemoteAudioPlayOption(
          remoteAudioTrack,
          () => this.getVolume(id),
          this.client.room,
        );
      }
    }
  }

  async start(userId: string): Promise<void> {
    const { client, startedTracks } = this;
    const { room } = client;
    const track = this.findTrack(userId);
    if (!track) return;
    if (startedTracks.get(userId) === track) {
      client._log.warn(`remote audio has already started. userId:${userId}`);
      return;
    }

    this.watch(track);
    if (client._speaker.deviceId) void track.setAudioOutput(client._speaker.deviceId);
    startedTracks.set(userId, track);
    try {
      await room.subscribe(track);
      this.replaceFailingDecoder(track);
      await updateRemoteAudioPlayOption(track, () => this.getVolume(userId), room);
      track.throwIfClosed();
    } catch (error) {
      if (startedTracks.get(userId) === track) startedTracks.delete(userId);
      throw error;
    }
    innerEmitter.emit(INNER_EVENT.REMOTE_AUDIO_STARTED, { userId, room });
    if (track.outMediaTrack) {
      room.audioManager.updateAudioReference({
        type: "add",
        audioReference: track.outMediaTrack,
        refId: getRemoteReferenceId(userId),
      });
    }
    client._announcements.announce(track);
  }

  /** Without `unsubscribe` the sound goes on coming, for a user who may speak again soon. */
  async stop(userId: string, unsubscribe = true): Promise<void> {
    const { client } = this;
    const { room } = client;
    const user = room.remotePublishedUserMap.get(userId);
    this.startedTracks.delete(userId);
    if (user) {
      const { remoteAudioTrack, muteState } = user;
      remoteAudioTrack.stop();
      if (unsubscribe && muteState.hasAudio) await room.unsubscribe(remoteAudioTrack);
      client._announcements.forget(remoteAudioTrack);
    }
    innerEmitter.emit(INNER_EVENT.REMOTE_AUDIO_STOPPED, { userId, room });
    room.audioManager.updateAudioReference({ type: "remove", refId: getRemoteReferenceId(userId) });
  }

  /** A user who can be heard is heard, unless that was declined. */
  handleAvailable(userId: string): void {
    if (!(this.isWanted(userId) ?? this.client.room.autoReceiveAudio)) return;

    this.start(userId).catch((error: unknown) =>
      this.client._log.warn(`${userId} isn't heard:`, error),
    );
  }

  handleUnavailable({ userId, hasAudio, audioMuted }: RemoteMuteState): void {
    this.startedTracks.delete(userId);
    if (hasAudio && audioMuted) return;
    this.client._stopRemoteAudio({ userId }, false).catch(() => undefined);
  }

  /** The volumes stay for the next room. */
  clear(): void {
    for (const userId of new Set([...this.startedTracks.keys(), ...this.muteWishes.keys()])) {
      this.client._stopRemoteAudio({ userId }).catch(() => undefined);
    }
    this.startedTracks.clear();
    this.muteWishes.clear();
  }

  private getVolume(userId: string): number {
    return this.volumes.get(userId) ?? this.volumes.get(EVERYBODY) ?? UNCHANGED_VOLUME;
  }

  private get publishers(): Downlink[] {
    return [...this.client.room.remotePublishedUserMap.values()];
  }

  /** In its turn: the service may still be hearing that the voice isn't wanted. */
  private async startUnlessStarted(userId: string): Promise<void> {
    try {
      await this.client._startRemoteAudio({ userId });
    } catch (error) {
      if (!isRefused(error)) throw error;
      if (!this.isWanted(userId)) return;
      // The turns don't know that somebody was gone for a while.
      if (this.startedTracks.get(userId) !== this.findTrack(userId)) await this.start(userId);
    }
  }

  /** As it was said last. Nothing when nobody has said anything. */
  private isWanted(userId: string): boolean | undefined {
    const wish = this.muteWishes.get(userId) ?? this.muteWishes.get(EVERYBODY);
    return wish && !wish.isMuted;
  }

  private findTrack(userId: string): RemoteAudioTrack | undefined {
    return this.client.room.remotePublishedUserMap.get(userId)?.remoteAudioTrack;
  }

  private watch(track: RemoteAudioTrack): void {
    this.client._announcements.watch(track);
    if (this.watchedTracks.has(track)) return;

    this.watchedTracks.add(track);
    track.on("decode-failed", () => {
      const code = ErrorCode.OPERATION_FAILED;
      const extraCode = ErrorCodeDictionary.AUDIO_DECODE_FAILED;
      this.client.emit("error", new RtcError({ code, extraCode, message: "audio decode failed" }));
    });
  }

  /** One watcher for each subscription, however often the user is muted meanwhile. */
  private replaceFailingDecoder(track: RemoteAudioTrack): void {
    const { client, tracksWithDecoder } = this;
    if (tracksWithDecoder.has(track)) return;

    tracksWithDecoder.add(track);
    const startDecoder = () => {
      client.startPlugin(DECODER_PLUGIN, { track, ...DECODER_OPTIONS }).catch(() => undefined);
    };
    track.on("decode-failed", startDecoder);
    track.once(INIT, () => {
      track.off("decode-failed", startDecoder);
      tracksWithDecoder.delete(track);
    });
  }
}

/** Whether nothing had to be done, or nothing could be. */
function isRefused(error: unknown): boolean {
  return error instanceof RtcError && error.code === ErrorCode.OPERATION_ABORT;
}
