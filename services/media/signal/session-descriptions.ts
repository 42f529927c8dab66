/*
 * Turns a client's SDP offer into the media abilities the service works with, and the media chosen
 * for that client back into an SDP answer. The parsed description stays in the offer because the
 * answer repeats its sections in the same order, with their types, protocols, mids and groups.
 * Codecs have one flat form in between: reading folds repair payloads and feedback into the codec
 * entry, writing unfolds them. Streams belong to sections by index alone.
 */
import { AUX_STREAM_MSID, MAIN_STREAM_MSID, type CodecEntry } from "#media/protocol";
import { parse, write, type MediaDescription, type SessionDescription } from "sdp-transform";
import type { ServiceEnd } from "../forwarding/messages.ts";
import { toCandidates, type ChosenMedia, type ClientMedia } from "../rooms/abilities.ts";

export interface StreamNumbers {
  readonly ssrc: number;
  /** 0 without repairs. */
  readonly rtxSsrc: number;
}

/** What a client with one connection per stream offers. */
export interface Offer {
  readonly description: SessionDescription;
  readonly media: ClientMedia;
  /** What it sends in each section. */
  readonly streams: readonly StreamNumbers[];
}

/** Gives undefined for a text that describes no sound and picture. */
export function readOffer(sdp: string): Offer | undefined {
  const description = parse(sdp);
  // Goes by position: sound must be the first section and picture the second, so an offer with the
  // picture first gives undefined. Later sections are read only for their streams.
  const [audio, video] = description.media;
  const fingerprint = audio?.fingerprint ?? description.fingerprint;
  if (audio?.type !== "audio" || video?.type !== "video" || !fingerprint) return undefined;

  const codecs = readCodecs(video);
  return {
    description,
    media: {
      dtls: { hash: fingerprint.type, fingerprint: fingerprint.hash, setup: "actpass" },
      audio: { codecs: readCodecs(audio), extensions: readExtensions(audio) },
      video: { codecs, decoders: codecs, extensions: readExtensions(video) },
    },
    streams: description.media.map(readStream),
  };
}

function readCodecs({ rtp, fmtp, rtcpFb = [] }: MediaDescription): CodecEntry[] {
  const parametersOf = (payload: number) =>
    fmtp.find((entry) => entry.payload === payload)?.config ?? "";
  // Repairs show up twice, as `rtx` of the codec they repair and as an entry of their own. With
  // payload 96 for VP8 and 97 for rtx with `apt=96`, entry 96 gets `rtx: 97`, while entry 97 keeps
  // the codec "rtx" and gets `rtx: 0`.
  return rtp.map(({ payload, codec, rate = 0, encoding }) => ({
    payload,
    codec,
    fmtp: parametersOf(payload),
    rate,
    channels: encoding && Number(encoding),
    rtx: fmtp.find(({ config }) => config === `apt=${payload}`)?.payload ?? 0,
    rtcpfb: rtcpFb
      .filter((entry) => entry.payload === payload)
      .map(({ type, subtype }) => ({ id: type, params: subtype ? [subtype] : [] })),
  }));
}

/** Some clients write numbers whose address they have taken out. */
function readExtensions({ ext = [] }: MediaDescription) {
  return ext.filter(({ uri }) => uri).map(({ value, uri }) => ({ id: value, uri }));
}

function readStream({ ssrcs = [], ssrcGroups = [] }: MediaDescription): StreamNumbers {
  // An FID group names the stream first and its repairs second: "1111 2222" gives the `rtxSsrc`
  // 2222. A section that sends nothing gives 0 for both numbers.
  const pair = ssrcGroups.find(({ semantics }) => semantics === "FID")?.ssrcs.split(" ") ?? [];
  return { ssrc: Number(ssrcs[0]?.id ?? 0), rtxSsrc: Number(pair[1] ?? 0) };
}

/** The service's side: it receives all sections, or sends the given streams in them. */
export function writeAnswer(
  { description }: Offer,
  media: ChosenMedia,
  service: ServiceEnd,
  sentStreams?: readonly StreamNumbers[],
): string {
  const { ufrag, password, fingerprint, addresses } = service;
  return write({
    version: 0,
    origin: {
      username: "-",
      sessionId: Date.now(),
      sessionVersion: 1,
      netType: "IN",
      ipVer: 4,
      address: "127.0.0.1",
    },
    name: "-",
    timing: { start: 0, stop: 0 },
    groups: description.groups,
    icelite: "ice-lite",
    msidSemantic: { semantic: "", token: "WMS" },
    media: description.media.map((section, index) => {
      const isSound = section.type === "audio";
      const { codecs, extensions } = isSound
        ? media.audio
        : { codecs: media.video.decoders, extensions: media.video.extensions };
      // The service is active, so it begins the DTLS handshake, while as ICE lite it leaves the
      // connectivity checks to the client. Port and connection address are the customary fillers;
      // the real ones come as candidates. When `sentStreams` is given, it needs an entry for each
      // offered section, because `describeStream` takes it apart unchecked.
      return {
        ...describeCodecs(codecs),
        type: section.type,
        port: 9,
        protocol: section.protocol,
        connection: { version: 4, ip: "0.0.0.0" },
        mid: section.mid,
        direction: sentStreams ? "sendonly" : "recvonly",
        iceUfrag: ufrag,
        icePwd: password,
        fingerprint: { type: fingerprint.hash, hash: fingerprint.value },
        setup: "active",
        ext: extensions.map(({ id, uri }) => ({ value: id, uri })),
        rtcpMux: "rtcp-mux",
        rtcpRsize: "rtcp-rsize",
        candidates: toCandidates(addresses).map((candidate) => ({
          ...candidate,
          foundation: "1",
          component: 1,
          transport: candidate.foundation,
          generation: 0,
        })),
        endOfCandidates: "end-of-candidates",
        ...(sentStreams && describeStream(sentStreams[index], index)),
      };
    }),
  });
}

/**
 * The way back from `readCodecs`: an entry 96 with `rtx` 97 gives the payloads "96 97", an rtp
 * line for each, and `apt=96` as the config of 97. The list must hold no separate entry for 97, or
 * that payload would be written twice.
 */
function describeCodecs(codecs: readonly CodecEntry[]) {
  const withRepairs = codecs.filter(({ rtx }) => rtx);
  return {
    payloads: codecs.flatMap(({ payload, rtx }) => (rtx ? [payload, rtx] : [payload])).join(" "),
    rtp: [
      ...codecs.map(({ payload, codec, rate, channels }) => ({
        payload,
        codec,
        rate,
        encoding: channels,
      })),
      ...withRepairs.map(({ rtx, rate }) => ({ payload: rtx, codec: "rtx", rate })),
    ],
    fmtp: [
      ...codecs.filter(({ fmtp }) => fmtp).map(({ payload, fmtp }) => ({ payload, config: fmtp })),
      ...withRepairs.map(({ payload, rtx }) => ({ payload: rtx, config: `apt=${payload}` })),
    ],
    rtcpFb: codecs.flatMap(({ payload, rtcpfb }) =>
      rtcpfb.map(({ id, params }) => ({ payload, type: id, subtype: params[0] })),
    ),
  };
}

/** Sound and picture are one stream, the screen in the third section another. */
function describeStream({ ssrc, rtxSsrc }: StreamNumbers, section: number) {
  const stream = section < 2 ? MAIN_STREAM_MSID : AUX_STREAM_MSID;
  const numbers = rtxSsrc ? [ssrc, rtxSsrc] : [ssrc];
  return {
    ssrcGroups: rtxSsrc ? [{ semantics: "FID", ssrcs: numbers.join(" ") }] : undefined,
    ssrcs: numbers.flatMap((id) => [
      { id, attribute: "cname", value: stream },
      { id, attribute: "msid", value: `${stream} ${stream}-${section}` },
    ]),
  };
}
