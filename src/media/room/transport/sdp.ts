/*
 * Turns abilities into session descriptions and edits those a browser has written. One path builds
 * a whole answer: the offer gives groups, port and protocol, the abilities give transport,
 * extensions and codecs. The other path parses an offer, changes its sections in place and writes
 * it out again. Both fill codecs through the same helper, so a payload, its repair stream, its
 * parameters and its feedback stay together. Nothing is kept between calls; the parsed section
 * handed around is the only thing that changes.
 */
import { parse, write, type MediaDescription, type SessionDescription } from "sdp-transform";

import type {
  ClientAbility,
  CodecEntry,
  ServerAbility,
  VideoAbility,
  VideoCodec,
} from "../../protocol/index.ts";

/** What the first sections of a shared connection send; those of other people follow. */
export const SendSection = { AUDIO: 0, BIG_VIDEO: 1, SMALL_VIDEO: 2, AUX_VIDEO: 3 } as const;
/**
 * Has to grow with SendSection and with the sections that buildAnswerSdp() lists:
 * rewriteLocalOffer() takes a video section at index 3 for a sending one and at index 4 for a
 * receiving one.
 */
export const SEND_SECTION_COUNT = 4;

/** Both sides of a sound are sent, and wanted. */
const STEREO = ";sprop-stereo=1;stereo=1";

/** Media are told apart by their SSRC: with these, browsers would look for section names. */
const UNUSED_EXTENSIONS = new Set([
  "urn:ietf:params:rtp-hdrext:sdes:mid",
  "urn:ietf:params:rtp-hdrext:sdes:rtp-stream-id",
  "urn:ietf:params:rtp-hdrext:sdes:repaired-rtp-stream-id",
]);

interface AnswerSource {
  serverAbility: ServerAbility;
  clientAbility: ClientAbility;
}

/** The service sends no description: its answer is written here, from what it says of itself. */
export function buildAnswerSdp({
  serverAbility,
  clientAbility,
  offerSDP,
}: AnswerSource & { offerSDP: string }): string {
  // The groups are copied from the offer as they are, so the mids it bundles have to be the "0" to
  // "3" that the sections below are given.
  const parsedOffer = parse(offerSDP);
  const source = { serverAbility, clientAbility, parsedOffer };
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
    groups: parsedOffer.groups,
    icelite: "ice-lite",
    extmapAllowMixed: "extmap-allow-mixed",
    msidSemantic: { semantic: "", token: "WMS" },
    media: [
      buildAudioSection(source),
      buildVideoMediaSection({ ...source, mid: SendSection.BIG_VIDEO }),
      buildVideoMediaSection({ ...source, mid: SendSection.SMALL_VIDEO }),
      buildVideoMediaSection({ ...source, mid: SendSection.AUX_VIDEO }),
    ],
  });
}

/** A section of the answer. For a downlink it takes every codec that may come, else the one to send. */
export function buildVideoMediaSection({
  mid,
  serverAbility,
  clientAbility,
  parsedOffer,
  isDownlink = false,
}: AnswerSource & {
  mid: number;
  parsedOffer: SessionDescription;
  isDownlink?: boolean;
}): MediaDescription {
  // The codec fields begin empty because addCodecToMediaSection() only appends. The direction from
  // describeTransport() is "recvonly" for a downlink too; isDownlink changes nothing but the
  // codecs.
  const section: MediaDescription = {
    ...describeTransport(serverAbility, parsedOffer),
    type: "video",
    mid: String(mid),
    ext: serverAbility.video.extensions.map(({ id, uri }) => ({ value: id, uri })),
    payloads: "",
    rtp: [],
    fmtp: [],
    rtcpFb: [],
  };
  const codecs = isDownlink
    ? getReceivedCodecs(serverAbility.video, clientAbility.video)
    : [getSentCodec(serverAbility, clientAbility)];
  for (const codec of codecs) addCodecToMediaSection(section, codec);
  return section;
}

export function addCodecToMediaSection(section: MediaDescription, codec: CodecEntry): void {
  // With payload 96 and rtx 97, an empty list becomes "96 97", and a next codec 98 with 99 makes
  // it "96 97 98 99". The filter drops the empty start, which would otherwise leave a leading
  // space.
  const { payload, rate, rtx } = codec;
  const payloads = rtx ? [payload, rtx] : [payload];
  section.payloads = [section.payloads, ...payloads].filter(Boolean).join(" ");
  section.fmtp.push({ payload, config: codec.fmtp });
  section.rtp.push({ payload, codec: codec.codec.toUpperCase(), rate });
  // Feedback is written for the codec itself, none for its repair payload.
  section.rtcpFb = [...(section.rtcpFb ?? []), ...describeFeedback(codec)];
  if (!rtx) return;

  // "apt" ties the repairs to their codec: payload 97 with "apt=96" resends what was lost of 96,
  // at the same clock rate.
  section.fmtp.push({ payload: rtx, config: `apt=${payload}` });
  section.rtp.push({ payload: rtx, codec: "rtx", rate });
}

export function setCodecs(section: MediaDescription, codecs: readonly CodecEntry[]): void {
  // Only the codec fields are replaced; extensions, SSRCs and transport lines of the section stay
  // as the browser wrote them.
  Object.assign(section, { payloads: "", rtp: [], fmtp: [], rtcpFb: [] });
  for (const codec of codecs) addCodecToMediaSection(section, codec);
}

/** Says in the service's answer whether the browser is to send both sides of its sound. Answers whether that is new. */
export function chooseStereo({ fmtp }: MediaDescription, isStereo: boolean): boolean {
  let isNew = false;
  for (const entry of fmtp) {
    // Taking the suffix off before adding it keeps repeated calls from piling it up:
    // "a=1;sprop-stereo=1;stereo=1" stays as it is for true and becomes "a=1" for false.
    const config = entry.config.replace(STEREO, "") + (isStereo ? STEREO : "");
    isNew ||= config !== entry.config;
    entry.config = config;
  }
  return isNew;
}

/** The browser's offer with only what client and service agreed on. */
export function rewriteLocalOffer(
  offerText: string,
  clientAbility: ClientAbility,
  serverAbility?: ServerAbility,
): string {
  const offer = parse(offerText);
  // The place in the offer decides, not the mid, so sections must stay in the order in which their
  // transceivers were added.
  for (const [index, section] of offer.media.entries()) {
    const isSound = section.type === "audio";
    if (!isSound && section.type !== "video") continue;

    // For video whose codecs are set below, only the filtered extensions outlast this call, since
    // setCodecs() replaces parameters and feedback.
    askForDetails(section);
    if (isSound) continue;
    if (index < SEND_SECTION_COUNT) setCodecs(section, clientAbility.video.codecs);
    else if (serverAbility) {
      // Without a server ability, receiving sections keep the codecs that the browser offered.
      setCodecs(section, getReceivedCodecs(serverAbility.video, clientAbility.video));
    }
  }
  return write(offer);
}

/** The offer of a connection that receives one user. */
export function rewriteReceivingOffer(offerText: string, canDecodeH264: boolean): string {
  const offer = parse(offerText);
  for (const section of offer.media) {
    askForDetails(section);
    if (!canDecodeH264 && section.type === "video") removeCodec(section, "H264");
  }
  return write(offer);
}

function askForDetails(section: MediaDescription): void {
  addReferenceTimes(section);
  // Adds without looking whether the text is there already, so a section should pass here once.
  // Repair entries, known by their "apt", carry no pictures of their own and are left out.
  for (const entry of section.fmtp) {
    if (section.type === "audio") entry.config += STEREO;
    else if (!entry.config.includes("apt")) entry.config += ";sps-pps-idr-in-keyframe=1";
  }
  section.ext = section.ext?.filter(({ uri }) => !UNUSED_EXTENSIONS.has(uri));
}

/** With the repairs that belong to it. */
function removeCodec(section: MediaDescription, name: string): void {
  // The name is compared as it stands, upper and lower case included.
  const removed = new Set(
    section.rtp.filter(({ codec }) => codec === name).map(({ payload }) => payload),
  );
  // If H264 has payload 102 and another entry says "apt=102" for 103, both go. A repair entry left
  // behind would point at a payload that no longer exists.
  for (const { payload, config } of section.fmtp) {
    const [, repaired] = /\bapt=(\d+)/.exec(config) ?? [];
    if (repaired && removed.has(Number(repaired))) removed.add(payload);
  }
  // Feedback for all payloads is written with "*", which becomes NaN here, is never in the set and
  // so stays.
  const isLeft = ({ payload }: { payload: number | string }) => !removed.has(Number(payload));
  section.rtp = section.rtp.filter(isLeft);
  section.fmtp = section.fmtp.filter(isLeft);
  section.rtcpFb = section.rtcpFb?.filter(isLeft);
  section.payloads = section.rtp.map(({ payload }) => payload).join(" ");
}

function buildAudioSection({
  serverAbility,
  parsedOffer,
}: AnswerSource & { parsedOffer: SessionDescription }): MediaDescription {
  // Only the first sound codec is answered, so its place in the service's list matters.
  const [codec] = serverAbility.audio.codecs;
  const { payload, rate, channels, fmtp } = codec;
  return {
    ...describeTransport(serverAbility, parsedOffer),
    type: "audio",
    mid: String(SendSection.AUDIO),
    ext: serverAbility.audio.extensions.map(({ id, uri }) => ({ value: id, uri })),
    payloads: String(payload),
    rtp: [{ payload, codec: codec.codec, rate, encoding: channels }],
    fmtp: [{ payload, config: fmtp }],
    rtcpFb: describeFeedback(codec),
  };
}

function describeTransport(
  { ice, dtls, candidates }: ServerAbility,
  { media: [{ port, protocol }] }: SessionDescription,
) {
  // Every section gets the same transport, with port and protocol of the offer's first section. An
  // offer without sections fails at the destructuring above.
  return {
    port,
    protocol,
    connection: { version: 4, ip: "0.0.0.0" },
    direction: "recvonly" as const,
    iceUfrag: ice.ufrag,
    icePwd: ice.password,
    fingerprint: { type: dtls.hash, hash: dtls.fingerprint },
    setup: dtls.setup,
    rtcpMux: "rtcp-mux" as const,
    rtcpRsize: "rtcp-rsize" as const,
    // The service names a candidate's transport in its foundation.
    candidates: candidates.map(({ ip, port: candidatePort, priority, foundation, type }) => ({
      foundation: "1",
      component: 1,
      transport: foundation,
      priority,
      ip,
      port: candidatePort,
      type,
      generation: 0,
    })),
  };
}

function getReceivedCodecs(server: VideoAbility, client: VideoAbility): CodecEntry[] {
  // The first list that isn't empty wins: decoders [] and codecs [x] give [x], and only two empty
  // lists lead to what the client decodes.
  return [server.decoders, server.codecs].find((codecs) => codecs.length > 0) ?? client.decoders;
}

function getSentCodec(
  { useH265, useVp8, video }: ServerAbility,
  clientAbility: ClientAbility,
): CodecEntry {
  // H.265 goes before VP8 if both flags are set, and H.264 is taken if neither is. Should the
  // service not list the wanted codec, the client's first one is used.
  const wanted = useH265 ? "h265" : useVp8 ? "vp8" : "h264";
  return findCodec(video.codecs, wanted) ?? clientAbility.video.codecs[0];
}

export function findCodec(codecs: readonly CodecEntry[], name: VideoCodec): CodecEntry | undefined {
  // Only the listed name is put in lower case, so the name asked for must be so already.
  return codecs.find(({ codec }) => codec.toLowerCase() === name);
}

function describeFeedback({ payload, rtcpfb }: CodecEntry) {
  // Only the first parameter is written: id "nack" with params ["pli"] gives "nack pli", and empty
  // params give "nack" alone.
  return rtcpfb.map(({ id, params }) => ({ payload, type: id, subtype: params[0] }));
}

/** Receivers tell their clock with "rrtr", so that each codec's feedback ends with it. */
function addReferenceTimes(section: MediaDescription): void {
  section.rtcpFb = section.rtcpFb?.flatMap((entry, index, entries) => {
    // Entries of one payload must stand side by side. Payloads 96, 96, 98 get an "rrtr" after the
    // second and after the third entry; a payload without feedback gets none.
    const isLast = entries[index + 1]?.payload !== entry.payload;
    return isLast && entry.type !== "rrtr"
      ? [entry, { payload: entry.payload, type: "rrtr" }]
      : [entry];
  });
}
