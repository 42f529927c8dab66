import {
  VideoCodec,
  type ClientAbility,
  type CodecEntry,
  type CodecName,
  type HeaderExtension,
  type ServerAbility,
  type ServerCandidate,
  type VideoAbility,
} from "#media/protocol";
import type { Address, ClientEnd, CodecNumbers, ServiceEnd } from "../forwarding/messages.ts";

const SOUND_LEVEL = "urn:ietf:params:rtp-hdrext:ssrc-audio-level";
const ARRIVAL_TIMES = "http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01";

/** The first candidate is the one that the client likes best. */
const HIGHEST_PRIORITY = 2130706431;

export type RoomCodec = typeof VideoCodec.H264 | typeof VideoCodec.VP8;

/** What both ends can do, with the client's own numbers: all its media share one connection. */
export interface ChosenMedia {
  readonly audio: { readonly codecs: CodecEntry[]; readonly extensions: HeaderExtension[] };
  readonly video: VideoAbility;
}

/** The part of a client's ability that says what it can do. */
export type ClientMedia = Pick<ClientAbility, "dtls" | "audio" | "video">;

export function chooseMedia({ audio, video }: ClientMedia): ChosenMedia {
  return {
    audio: {
      codecs: audio.codecs.filter((codec) => isNamed(codec, "opus")).slice(0, 1),
      extensions: chooseExtensions(audio.extensions, SOUND_LEVEL, ARRIVAL_TIMES),
    },
    video: {
      codecs: chooseEncoders(video.codecs),
      decoders: chooseDecoders(video.decoders),
      // Without that for turned pictures, phones turn them before they send.
      extensions: chooseExtensions(video.extensions, ARRIVAL_TIMES),
    },
  };
}

/**
 * H.264 is the better one, since some messages travel in nothing else. Clients begin with the first
 * profile; encoders in hardware may want another.
 */
function chooseEncoders(codecs: readonly CodecEntry[]): CodecEntry[] {
  const h264 = codecs
    .filter((codec) => isNamed(codec, "h264") && codec.fmtp.includes("packetization-mode=1"))
    .toSorted((one, other) => Number(isCommonProfile(other)) - Number(isCommonProfile(one)));
  const vp8 = codecs.find((codec) => isNamed(codec, "vp8"));
  return vp8 ? [...h264, vp8] : h264;
}

/** Whatever profile a picture has, it goes out under the number of the first. */
function chooseDecoders(codecs: readonly CodecEntry[]): CodecEntry[] {
  const encoders = chooseEncoders(codecs);
  return [VideoCodec.H264, VideoCodec.VP8].flatMap(
    (name) => encoders.find((codec) => isNamed(codec, name)) ?? [],
  );
}

function isCommonProfile({ fmtp }: CodecEntry): boolean {
  return fmtp.toLowerCase().includes("profile-level-id=42e01f");
}

export function canUseH264(codecs: readonly CodecEntry[]): boolean {
  return codecs.some((codec) => isNamed(codec, "h264"));
}

/** What somebody sends in a room. */
export function chooseSentCodec({ video }: ChosenMedia, roomCodec: RoomCodec): RoomCodec {
  return canUseH264(video.codecs) ? roomCodec : "vp8";
}

function isNamed({ codec }: CodecEntry, name: CodecName): boolean {
  return codec.toLowerCase() === name;
}

function chooseExtensions(extensions: readonly HeaderExtension[], ...uris: string[]) {
  return extensions.filter(({ uri }) => uris.includes(uri));
}

/** What forwarding has to know of the client. */
export function toClientEnd(userId: string, { dtls }: ClientMedia, media: ChosenMedia): ClientEnd {
  const { audio, video } = media;
  const numberOf = (extensions: readonly HeaderExtension[], wanted: string) =>
    extensions.find(({ uri }) => uri === wanted)?.id ?? 0;
  return {
    userId,
    fingerprint: { hash: dtls.hash, value: dtls.fingerprint },
    incoming: [...audio.codecs, ...video.codecs].map(toNumbers),
    outgoing: [...audio.codecs, ...video.decoders].map(toNumbers),
    soundFeedbackExtension: numberOf(audio.extensions, ARRIVAL_TIMES),
    pictureFeedbackExtension: numberOf(video.extensions, ARRIVAL_TIMES),
    soundLevelExtension: numberOf(audio.extensions, SOUND_LEVEL),
  };
}

function toNumbers({ codec, payload, rtx }: CodecEntry): CodecNumbers {
  return { name: codec.toLowerCase() as CodecName, payload, rtx };
}

export function toServerAbility(
  media: ChosenMedia,
  service: ServiceEnd,
  roomCodec: RoomCodec,
): ServerAbility {
  const { ufrag, password, fingerprint, addresses } = service;
  return {
    ice: { ufrag, password },
    // The service opens the handshake.
    dtls: { hash: fingerprint.hash, fingerprint: fingerprint.value, setup: "active" },
    audio: media.audio,
    video: media.video,
    candidates: toCandidates(addresses),
    useH265: false,
    useVp8: chooseSentCodec(media, roomCodec) === "vp8",
  };
}

export function toCandidates(addresses: readonly Address[]): ServerCandidate[] {
  return addresses.map(({ ip, port }, index) => ({
    ip,
    port,
    priority: HIGHEST_PRIORITY - index,
    foundation: "udp",
    type: "host",
  }));
}
