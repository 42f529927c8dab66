import { parse, write, type MediaDescription, type SessionDescription } from "sdp-transform";

import {
  clearPendingPromiseTimeouts,
  LateCall,
  pendingPromiseTimeout,
} from "../../base/call-limits.ts";
import { MULTI_VIDEO_DATA_TYPE } from "../../base/enums.ts";
import { environment } from "../../base/platform/environment.ts";
import { ConnectionKVKey } from "../../base/reports/counter-keys.ts";
import { countOutcome } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type {
  ClientAbility,
  CodecEntry,
  ServerAbility,
  SharedPublishRequest,
  VideoCodec,
} from "../../protocol/index.ts";
import {
  buildVideoMediaSection,
  findCodec,
  rewriteLocalOffer,
  SEND_SECTION_COUNT,
  SendSection,
  chooseStereo,
  setCodecs,
} from "./sdp.ts";
import { setSenderMaxBitrate } from "./sender-settings.ts";

/** A browser that doesn't take a description says nothing: at least the log tells of it. */
const DESCRIPTION_WATCH = { seconds: 10, mode: LateCall.LOG };

const MAX_START_BITRATE_KBPS = 5000;
const START_BITRATE = /^x-google-start-bitrate=/;

/** Sound, picture and screen of one user. */
const RECEIVED_KINDS = ["audio", "video", "video"] as const;
const SECTIONS_OF_USER = RECEIVED_KINDS.length;

const SECTION_OF_STREAM_TYPE: ReadonlyMap<number, number> = new Map([
  [MULTI_VIDEO_DATA_TYPE.MULTI_DATA_BIG_IMG, SendSection.BIG_VIDEO],
  [MULTI_VIDEO_DATA_TYPE.MULTI_DATA_SMALL_IMG, SendSection.SMALL_VIDEO],
  [MULTI_VIDEO_DATA_TYPE.MULTI_DATA_AUX_IMG, SendSection.AUX_VIDEO],
]);
const SENT_PICTURES = [...SECTION_OF_STREAM_TYPE.values()];

/** In kbit/s. */
export interface Bitrates {
  audio?: number;
  bigVideo?: number;
  smallVideo?: number;
  auxVideo?: number;
}

/** The SSRCs of a received user. */
export interface DownlinkSsrc {
  audio: number;
  video: number;
  videoRtx: number;
  auxiliary: number;
  auxiliaryRtx: number;
}

export interface ReceivedUser {
  userId: string;
  tinyId: string;
  /** Asked as soon as the connection can take the user; nothing when that is not wanted any more. */
  takeSsrc: () => DownlinkSsrc | undefined;
}

export type UplinkSsrcs = Omit<SharedPublishRequest, "state" | "muteState">;

/** What the sections belong to. */
interface SectionsOwner {
  readonly log: ScopedLogger;
  readonly clientAbility: ClientAbility | undefined;
  readonly serverAbility: ServerAbility | undefined;
  getPeerConnection(): RTCPeerConnection | undefined;
  addTransceiver(kind: "audio" | "video", direction: "recvonly"): void;
  waitUntilUsable(): Promise<void>;
  startReconnection(): Promise<void>;
}

/**
 * Who sends and who is received in which section of the shared connection. The service never answers
 * an offer: its answer is kept here, changed, and applied again with each new offer. Sections of users
 * who are gone stay, inactive, for the next ones.
 */
export class MediaSections {
  private answer: SessionDescription | undefined;
  private readonly midsByUser = new Map<string, readonly number[]>();
  /** Users about to get sections: the last of them negotiates for all. */
  private readonly arriving = new Set<string>();
  private runningUpdate: Promise<void> | undefined;
  private nextUpdate: Promise<void> | undefined;
  /** In kbit/s; 0 leaves the beginning to the browser. */
  private startBitrate = 0;
  private hasLoggedFailure = false;

  readonly setOffer = pendingPromiseTimeout(
    "setOffer",
    async (connection: RTCPeerConnection, { sdp }: RTCSessionDescriptionInit): Promise<void> => {
      const { clientAbility, serverAbility, log } = this.owner;
      if (!sdp || !clientAbility) return;

      log.info("setting offer");
      const text = rewriteLocalOffer(sdp, clientAbility, serverAbility);
      await countOutcome(ConnectionKVKey.OFFER, () =>
        connection.setLocalDescription({ type: "offer", sdp: text }),
      );
    },
    DESCRIPTION_WATCH,
  );

  readonly setAnswer = pendingPromiseTimeout(
    "setAnswer",
    async (connection: RTCPeerConnection, sdp: string): Promise<void> => {
      this.owner.log.info("setting answer");
      await countOutcome(ConnectionKVKey.ANSWER, () =>
        connection.setRemoteDescription({ type: "answer", sdp }),
      );
    },
    DESCRIPTION_WATCH,
  );

  constructor(private readonly owner: SectionsOwner) {}

  /** The codec that the pictures are sent with. */
  get sentVideoCodec(): VideoCodec | undefined {
    return this.answer?.media[SendSection.BIG_VIDEO]?.rtp
      .map(({ codec }) => codec.toLowerCase())
      .find((codec) => codec === "h264" || codec === "vp8" || codec === "h265");
  }

  /** The SSRCs of what is sent, 0 for those that the connection doesn't have yet. */
  get uplinkSSRC(): UplinkSsrcs {
    const text = this.owner.getPeerConnection()?.localDescription?.sdp;
    const media = text ? parse(text).media : [];
    const read = (index: number) => {
      const names = media[index]?.ssrcs?.filter(({ attribute }) => attribute === "cname") ?? [];
      return { ssrc: Number(names[0]?.id ?? 0), rtx: Number(names[1]?.id ?? 0) };
    };
    const bigVideo = read(SendSection.BIG_VIDEO);
    const smallVideo = read(SendSection.SMALL_VIDEO);
    const auxVideo = read(SendSection.AUX_VIDEO);
    return {
      audioSsrc: read(SendSection.AUDIO).ssrc,
      audioRtxSsrc: 0,
      bigVideoSsrc: bigVideo.ssrc,
      bigVideoRtxSsrc: bigVideo.rtx,
      smallVideoSsrc: smallVideo.ssrc,
      smallVideoRtxSsrc: smallVideo.rtx,
      auxVideoSsrc: auxVideo.ssrc,
      auxVideoRtxSsrc: auxVideo.rtx,
    };
  }

  /** Starts anew with the sections that send. */
  reset(): void {
    clearPendingPromiseTimeouts(this);
    this.answer = undefined;
    this.startBitrate = 0;
    this.runningUpdate = undefined;
    this.nextUpdate = undefined;
  }

  clear(): void {
    this.reset();
    this.midsByUser.clear();
  }

  /**
   * Gives a user receive sections under the SSRCs that are drawn once the connection can take them.
   * A negotiation that fails makes the connection start anew, and its users with it.
   */
  async addDownlink({ userId, tinyId, takeSsrc }: ReceivedUser): Promise<void> {
    const { log } = this.owner;
    log.info(`addDownlink(${userId}) trying`);
    this.arriving.add(tinyId);
    try {
      // Somebody else may begin the next negotiation before this one hears that the last has ended.
      do await this.waitForTurn();
      while (this.runningUpdate);
    } finally {
      this.arriving.delete(tinyId);
    }
    const ssrc = takeSsrc();
    if (ssrc) this.openSections(userId, tinyId, ssrc);
    if (this.arriving.size > 0) return;

    try {
      await this.updateSDP();
      log.info(`addDownlink(${userId}) done`);
    } catch (error) {
      log.error(`addDownlink(${userId}) failed`, error);
      await this.owner.startReconnection();
    }
  }

  async removeDownlink(userId: string): Promise<void> {
    const { log } = this.owner;
    if (!this.midsByUser.has(userId) || !this.owner.getPeerConnection()) return;

    log.info(`removeDownlink(${userId}) trying`);
    if (this.closeSections(userId)) await this.updateSDP();
    log.info(`removeDownlink(${userId}) done`);
  }

  /** Sound, picture, screen. */
  getReceiversByUserId(userId: string): RTCRtpReceiver[] {
    const receivers = this.owner.getPeerConnection()?.getReceivers() ?? [];
    return (this.midsByUser.get(userId) ?? []).flatMap((mid) => receivers[mid] ?? []);
  }

  /**
   * Applies a fresh offer and the kept answer. One negotiation runs at a time: whoever changes
   * something during it gets the next one, together with all others who do.
   */
  updateSDP(): Promise<void> {
    if (this.runningUpdate) {
      this.nextUpdate ??= this.updateAfter(this.runningUpdate);
      return this.nextUpdate;
    }
    const update = this.negotiate().finally(() => {
      if (this.runningUpdate === update) this.runningUpdate = undefined;
    });
    this.runningUpdate = update;
    return update;
  }

  /** Only Firefox needs to be told which sections are in use. */
  async setTransceiverDirection(
    direction: "sendonly" | "inactive",
    indexes: readonly number[],
  ): Promise<void> {
    const transceivers = this.owner.getPeerConnection()?.getTransceivers();
    const answer = this.getAnswer();
    if (!environment.IS_FIREFOX || !transceivers || !answer) return;

    this.owner.log.info(`setting transceiver ${indexes.join()} direction to ${direction}`);
    for (const index of indexes) {
      transceivers[index].direction = direction;
      answer.media[index].direction = direction === "inactive" ? "inactive" : "recvonly";
    }
    await this.updateSDP();
  }

  async switchVideoEncoder(codec: VideoCodec): Promise<void> {
    const { serverAbility } = this.owner;
    const sections = this.getAnswer()?.media.filter(({ type }) => type === "video") ?? [];
    const entry = serverAbility && findCodec(serverAbility.video.codecs, codec);
    await this.swapCodec(sections, entry, `switch video encoder to ${codec}`);
  }

  async useHWEncoder(isHardware = true, streamType?: number): Promise<void> {
    const { clientAbility, serverAbility } = this.owner;
    const softwareCodec = serverAbility?.useVp8 ? "vp8" : "h264";
    const entry = isHardware
      ? findProfile(clientAbility, "42001f")
      : serverAbility && findCodec(serverAbility.video.codecs, softwareCodec);
    const name = `use ${isHardware ? "hw" : "sw"} encoder`;
    await this.swapCodec(this.getSentPictures(streamType), entry, name);
  }

  async setProfileLevelId(profile = "42e01f", streamType?: number): Promise<void> {
    const entry = findProfile(this.owner.clientAbility, profile);
    await this.swapCodec(this.getSentPictures(streamType), entry, `use ${profile}`);
  }

  async setBandwidth({ audio, bigVideo, smallVideo, auxVideo }: Bitrates): Promise<void> {
    const connection = this.owner.getPeerConnection();
    if (!connection) return;

    const limits = [audio, bigVideo, smallVideo, auxVideo];
    const senders = connection.getSenders();
    try {
      for (const [index, limit] of limits.entries()) {
        if (limit) await setSenderMaxBitrate(senders[index], limit);
      }
      const startBitrates = [SendSection.BIG_VIDEO, SendSection.AUX_VIDEO].map(
        (index) => (senders[index].track && limits[index]) || 0,
      );
      if (this.setStartBitrate(Math.max(...startBitrates))) await this.updateSDP();
      this.owner.log.info("setBandwidth", { audio, bigVideo, smallVideo, auxVideo });
    } catch (error) {
      this.owner.log.error("failed to set bandwidth:", error);
    }
  }

  /** Whether each side of the sound is sent, or both as one. */
  async setStereo(isStereo: boolean): Promise<void> {
    const sound = this.getAnswer()?.media[SendSection.AUDIO];
    if (!sound || !chooseStereo(sound, isStereo)) return;

    await this.updateSDP().catch((error: unknown) =>
      this.owner.log.error("the sides of the sound stay as they are:", error),
    );
  }

  /** A connection that negotiates is not to be changed meanwhile. */
  private async waitForTurn(): Promise<void> {
    await this.owner.waitUntilUsable();
    while (this.runningUpdate) await this.runningUpdate.catch(() => {});
  }

  private openSections(userId: string, tinyId: string, ssrc: DownlinkSsrc): void {
    const connection = this.owner.getPeerConnection();
    const answer = this.getAnswer();
    if (!connection || !answer) return;

    const sections = this.findSections(tinyId) ?? this.reuseSections() ?? this.appendSections();
    describeStreams(sections, tinyId, ssrc);
    if (answer.groups?.[0]) answer.groups[0].mids = answer.media.map(({ mid }) => mid).join(" ");
    this.midsByUser.set(
      userId,
      sections.map(({ mid }) => Number(mid)),
    );
  }

  /** The user's own, when there are any. */
  private findSections(tinyId: string): MediaDescription[] | undefined {
    const sections = this.getAnswer()!.media.filter(({ ssrcs = [] }) =>
      ssrcs.some(({ value }) => value?.includes(tinyId)),
    );
    return sections.length === SECTIONS_OF_USER ? sections : undefined;
  }

  /** Those of somebody who is gone. The browser tells of a track only after the old one has ended for both sides. */
  private reuseSections(): MediaDescription[] | undefined {
    const free = this.owner
      .getPeerConnection()!
      .getTransceivers()
      .slice(SEND_SECTION_COUNT)
      .filter(
        ({ direction, currentDirection }) =>
          direction === "inactive" && currentDirection === "inactive",
      )
      .slice(0, SECTIONS_OF_USER);
    if (free.length < SECTIONS_OF_USER) return undefined;

    for (const transceiver of free) transceiver.direction = "recvonly";
    const { media } = this.getAnswer()!;
    return free.flatMap(({ mid }) => media.find((section) => String(section.mid) === mid) ?? []);
  }

  private appendSections(): MediaDescription[] {
    const { clientAbility, serverAbility } = this.owner;
    const connection = this.owner.getPeerConnection()!;
    const { media } = this.getAnswer()!;
    for (const kind of RECEIVED_KINDS) this.owner.addTransceiver(kind, "recvonly");

    const video = buildVideoMediaSection({
      mid: SendSection.BIG_VIDEO,
      serverAbility: serverAbility!,
      clientAbility: clientAbility!,
      parsedOffer: parse(connection.localDescription!.sdp),
      isDownlink: true,
    });
    const sections = [media[SendSection.AUDIO], video, video].map((section) =>
      structuredClone(section),
    );
    // The browser numbers its sections in the same way.
    for (const section of sections)
      media.push(Object.assign(section, { mid: String(media.length) }));
    return sections;
  }

  /** Answers whether anything changed. */
  private closeSections(userId: string): boolean {
    const mids = this.midsByUser.get(userId) ?? [];
    this.midsByUser.delete(userId);
    // After a lost connection others may have got the numbers before this user came back.
    const taken = new Set([...this.midsByUser.values()].flat());
    const freed = new Set(mids.filter((mid) => !taken.has(mid)));

    const transceivers = this.owner
      .getPeerConnection()!
      .getTransceivers()
      .filter(({ mid }) => mid !== null && freed.has(Number(mid)));
    for (const transceiver of transceivers) transceiver.direction = "inactive";
    for (const section of this.getAnswer()?.media ?? []) {
      if (!freed.has(Number(section.mid))) continue;
      Object.assign(section, { direction: "inactive", ssrcs: undefined, ssrcGroups: undefined });
    }
    return transceivers.length > 0;
  }

  private getAnswer(): SessionDescription | undefined {
    const text = this.owner.getPeerConnection()?.remoteDescription?.sdp;
    this.answer ??= text ? parse(text) : undefined;
    return this.answer;
  }

  private async updateAfter(update: Promise<void>): Promise<void> {
    await update.catch(() => {});
    this.nextUpdate = undefined;
    await this.updateSDP();
  }

  private async negotiate(): Promise<void> {
    const connection = this.owner.getPeerConnection();
    if (!connection || !this.answer) return;

    if (this.startBitrate) describeStartBitrate(this.answer, this.startBitrate);
    const answer = structuredClone(this.answer);
    let offer: RTCSessionDescriptionInit | undefined;
    try {
      offer = await connection.createOffer();
      closeUnoffered(answer, offer.sdp);
      await this.setOffer(connection, offer);
      await this.setAnswer(connection, write(answer));
    } catch (error) {
      this.logFailure(connection, error, { offer: offer?.sdp, answer: write(answer) });
      throw error;
    }
  }

  private logFailure(
    connection: RTCPeerConnection,
    error: unknown,
    { offer, answer }: { offer?: string; answer: string },
  ): void {
    const { log } = this.owner;
    log.error("updateSDP failed", error);
    if (this.hasLoggedFailure) return;

    this.hasLoggedFailure = true;
    const { localDescription, remoteDescription } = connection;
    log.warn(`current offer: ${readDirections(localDescription?.sdp)}`);
    log.warn(`next offer: ${readDirections(offer)}`);
    log.warn(`current answer: ${readDirections(remoteDescription?.sdp)}`);
    log.warn(`next answer: ${readDirections(answer)}`);
    const transceivers = connection
      .getTransceivers()
      .map(({ mid, currentDirection, direction }) => ({ mid, currentDirection, direction }));
    log.warn("transceivers:", transceivers);
  }

  private getSentPictures(streamType?: number): MediaDescription[] {
    const index = streamType === undefined ? undefined : SECTION_OF_STREAM_TYPE.get(streamType);
    const indexes = streamType === undefined ? SENT_PICTURES : [index];
    const media = this.getAnswer()?.media ?? [];
    return media.filter((_, position) => indexes.includes(position));
  }

  private async swapCodec(
    sections: readonly MediaDescription[],
    codec: CodecEntry | undefined,
    name: string,
  ): Promise<void> {
    if (!codec) return;

    const changed = sections.filter(
      ({ payloads }) => !String(payloads).split(" ").includes(String(codec.payload)),
    );
    if (changed.length === 0) return;

    for (const section of changed) setCodecs(section, [codec]);
    this.owner.log.warn(name);
    await this.updateSDP();
  }

  /** Lets the encoders begin with the whole rate. Answers whether that is new. */
  private setStartBitrate(kbps: number): boolean {
    const rate = Math.min(kbps, MAX_START_BITRATE_KBPS);
    if (!rate || rate === this.startBitrate || !this.getAnswer()) return false;

    this.startBitrate = rate;
    return true;
  }
}

/** In all sections of pictures alike: they share one connection, where a codec may be described in one way only. */
function describeStartBitrate({ media }: SessionDescription, kbps: number): void {
  const entries = media.filter(({ type }) => type === "video").flatMap(({ fmtp }) => fmtp);
  for (const entry of entries) {
    if (entry.config.startsWith("apt=")) continue;

    const parameters = entry.config.split(";").filter((text) => text && !START_BITRATE.test(text));
    entry.config = [...parameters, `x-google-start-bitrate=${kbps}`].join(";");
  }
}

/** The stream IDs say whose the received tracks are, and which of them are the screen's. */
function describeStreams(
  [audio, video, auxiliary]: MediaDescription[],
  tinyId: string,
  ssrc: DownlinkSsrc,
): void {
  const main = `${tinyId}-${ssrc.audio}`;
  const screen = `${main}-aux`;
  describeStream(audio, main, `${main}-main ${main}-audio`, [ssrc.audio]);
  describeStream(video, main, `${main}-main ${main}-bigvideo`, [ssrc.video, ssrc.videoRtx]);
  describeStream(auxiliary, screen, `${screen} ${screen}video`, [
    ssrc.auxiliary,
    ssrc.auxiliaryRtx,
  ]);
}

function describeStream(
  section: MediaDescription,
  cname: string,
  msid: string,
  ssrcs: readonly number[],
): void {
  section.direction = "sendonly";
  section.ssrcs = ssrcs.flatMap((id) => [
    { id, attribute: "cname", value: cname },
    { id, attribute: "msid", value: msid },
  ]);
  section.ssrcGroups =
    ssrcs.length > 1 ? [{ semantics: "FID", ssrcs: ssrcs.join(" ") }] : undefined;
}

function findProfile(ability: ClientAbility | undefined, profile: string): CodecEntry | undefined {
  return ability?.video.codecs.find(({ fmtp }) => fmtp.includes(profile));
}

/** Some sections may have been given up since the answer was taken. Firefox refuses it when it still uses them. */
function closeUnoffered(answer: SessionDescription, offer = ""): void {
  for (const [index, { direction }] of parse(offer).media.entries()) {
    if (direction === "inactive") answer.media[index].direction = direction;
  }
}

function readDirections(sdp = ""): string {
  return parse(sdp)
    .media.map(({ direction }) => direction)
    .join();
}
