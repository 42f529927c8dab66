/*
 * Turns the SDP text of an offer into a ClientAbility record. ICE, DTLS and sound data come from
 * the first media section and the codecs for sending pictures from the second, while the decoders
 * are read from the offer of a short-lived extra connection. parseCodecList does the shared work
 * of joining the scattered SDP lines of one payload type into one entry.
 */
import { parse, type MediaDescription } from "sdp-transform";

import type { ClientAbility, CodecEntry, HeaderExtension } from "../../protocol/index.ts";

/**
 * Formats that resend or protect the media of other codecs, so they get no entry of their own.
 */
const REPAIR_CODECS = new Set(["rtx", "red", "ulpfec"]);
const KNOWN_VIDEO_CODECS = new Set(["h264", "vp8", "h265"]);

/** What this client says of itself, read from the first offer of its connection. */
export async function buildClientAbility(
  offerText: string,
  remove264FromSDP = false,
): Promise<ClientAbility> {
  const offer = parse(offerText);
  // Goes by position: the offer must have its audio section first and its video section second.
  const [audio, video] = offer.media;
  // SDP allows the fingerprint in a section or once for the whole session; the section's own one
  // wins.
  const fingerprint = audio?.fingerprint ?? offer.fingerprint;
  return {
    ice: { ufrag: String(audio?.iceUfrag ?? ""), password: audio?.icePwd ?? "" },
    dtls: {
      hash: fingerprint?.type ?? "",
      fingerprint: fingerprint?.hash ?? "",
      setup: audio?.setup ?? "",
    },
    audio: { codecs: readSoundCodec(audio), extensions: readExtensions(audio) },
    video: {
      codecs: parseCodecList(video).filter(
        ({ codec }) => isKnown(codec) && !(remove264FromSDP && codec.toLowerCase() === "h264"),
      ),
      decoders: await readDecoders(),
      extensions: readExtensions(video),
    },
    useDataChannel: false,
  };
}

/**
 * Payload 96 as VP8 followed by 97 as rtx becomes one entry with payload 96 and rtx 97. A missing
 * section gives an empty list.
 */
export function parseCodecList(section: MediaDescription | undefined): CodecEntry[] {
  const { rtp = [], fmtp = [], rtcpFb = [] } = section ?? {};
  return rtp.flatMap(({ payload, codec, rate = 0 }, index) => {
    if (REPAIR_CODECS.has(codec)) return [];

    // The resending payload is found by its place right after the codec in the list, and 0 stands
    // for none.
    const next = rtp[index + 1];
    return {
      payload,
      codec,
      fmtp: fmtp.find((entry) => entry.payload === payload)?.config ?? "",
      rate,
      rtx: next?.codec === "rtx" ? next.payload : 0,
      rtcpfb: rtcpFb
        .filter((entry) => entry.payload === payload)
        .map(({ type, subtype }) => ({ id: type, params: subtype ? [subtype] : [] })),
    };
  });
}

/** Opus comes with parameters; an entry without them is another use of the name. */
function readSoundCodec(section: MediaDescription | undefined): CodecEntry[] {
  // An opus entry without an fmtp line has an empty string there, which is falsy and so is passed
  // over.
  const opus = parseCodecList(section).find(({ codec, fmtp }) => codec === "opus" && fmtp);
  if (!opus) return [];

  const encoding = section?.rtp.find(({ payload }) => payload === opus.payload)?.encoding;
  // The line opus/48000/2 gives 2 channels; without the last part channels stays undefined.
  return [{ ...opus, rtx: 0, channels: encoding && Number(encoding) }];
}

function readExtensions(section: MediaDescription | undefined): HeaderExtension[] {
  return (section?.ext ?? []).map(({ value, uri }) => ({ id: value, uri }));
}

/** Sections that send don't tell what can be received, so another connection is asked. */
async function readDecoders(): Promise<CodecEntry[]> {
  const probe = new RTCPeerConnection();
  try {
    // A receiving transceiver puts a video section into the offer without any camera.
    probe.addTransceiver("video", { direction: "recvonly" });
    const { sdp } = await probe.createOffer();
    // The one transceiver makes the one section, so the first is the video.
    return sdp ? parseCodecList(parse(sdp).media[0]).filter(({ codec }) => isKnown(codec)) : [];
  } finally {
    // Also closed when the offer fails, or the extra connection would hold its resources.
    probe.close();
  }
}

function isKnown(codec: string): boolean {
  // Browsers write names such as H264 and VP8 in capitals, the set has them in small letters.
  return KNOWN_VIDEO_CODECS.has(codec.toLowerCase());
}
