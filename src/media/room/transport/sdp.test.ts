/*
 * Checks how codecs are read from an SDP and how answers and offers are written from them. All
 * cases share one made-up offer with an audio section and three equal video sections. The
 * abilities of both sides are built from that offer by parseCodecList, so a fault there shows up
 * in the other tests too. Results are parsed again and compared by field, not as whole texts.
 */
import { parse } from "sdp-transform";
import { expect, it } from "vitest";
import type { ClientAbility, ServerAbility } from "../../protocol/index.ts";
import { parseCodecList } from "./ability.ts";
import { buildAnswerSdp, rewriteLocalOffer, rewriteReceivingOffer } from "./sdp.ts";

/**
 * Two codecs with their repair payloads, tied by apt (97 repairs 96, 109 repairs 108), and red,
 * which has none.
 */
const VIDEO_SECTION = [
  "m=video 9 UDP/TLS/RTP/SAVPF 96 97 108 109 116",
  "a=extmap:1 urn:ietf:params:rtp-hdrext:sdes:mid",
  "a=extmap:3 http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01",
  "a=rtpmap:96 VP8/90000",
  "a=rtcp-fb:96 nack",
  "a=rtcp-fb:96 nack pli",
  "a=rtpmap:97 rtx/90000",
  "a=fmtp:97 apt=96",
  "a=rtpmap:108 H264/90000",
  "a=rtcp-fb:108 nack",
  "a=fmtp:108 profile-level-id=42e01f",
  "a=rtpmap:109 rtx/90000",
  "a=fmtp:109 apt=108",
  "a=rtpmap:116 red/90000",
];
const AUDIO_SECTION = [
  "m=audio 9 UDP/TLS/RTP/SAVPF 111",
  "a=rtpmap:111 opus/48000/2",
  "a=fmtp:111 minptime=10",
];
/**
 * The mids 0 to 3 must match the BUNDLE group. The empty last item makes the text end with a line
 * break.
 */
const OFFER = [
  ...["v=0", "o=- 1 2 IN IP4 127.0.0.1", "s=-", "t=0 0", "a=group:BUNDLE 0 1 2 3"],
  ...[...AUDIO_SECTION, "a=mid:0"],
  ...[1, 2, 3].flatMap((mid) => [...VIDEO_SECTION, `a=mid:${mid}`]),
  "",
].join("\r\n");

const [vp8, h264] = parseCodecList(parse(OFFER).media[1]);
const opus = { ...parseCodecList(parse(OFFER).media[0])[0], channels: 2 };
const common = {
  ice: { ufrag: "name", password: "secret" },
  dtls: { hash: "sha-256", fingerprint: "6C:30", setup: "active" },
  audio: { codecs: [opus], extensions: [] },
};
/**
 * H.264 comes first here but second in the offer, so a test can tell whose order wins.
 */
const clientAbility: ClientAbility = {
  ...common,
  video: { codecs: [h264, vp8], decoders: [h264, vp8], extensions: [] },
  useDataChannel: false,
};
const serverAbility: ServerAbility = {
  ...clientAbility,
  candidates: [{ ip: "192.0.2.1", port: 4000, priority: 7, foundation: "udp", type: "host" }],
  useH265: false,
  useVp8: false,
};

// The rtx payloads are folded into their codecs, and red isn't listed at all.
it("reads each codec with its parameters, feedback and repairs", () => {
  expect(parseCodecList(parse(OFFER).media[1])).toEqual([
    {
      payload: 96,
      codec: "VP8",
      fmtp: "",
      rate: 90_000,
      rtx: 97,
      rtcpfb: [
        { id: "nack", params: [] },
        { id: "nack", params: ["pli"] },
      ],
    },
    {
      payload: 108,
      codec: "H264",
      fmtp: "profile-level-id=42e01f",
      rate: 90_000,
      rtx: 109,
      rtcpfb: [{ id: "nack", params: [] }],
    },
  ]);
});

it.each([
  ["H.264 by itself", {}, "108 109"],
  ["VP8 in a room that speaks it", { useVp8: true }, "96 97"],
  ["what this client can when the service offers nothing", { video: { codecs: [] } }, "108 109"],
])("answers with %s", (_, change, payloads) => {
  const ability = { ...serverAbility, ...change } as ServerAbility;
  // A row's change replaces the whole video part; merging again brings back the decoders and
  // extensions that the row doesn't name.
  ability.video = { ...serverAbility.video, ...ability.video };
  const answer = parse(buildAnswerSdp({ serverAbility: ability, clientAbility, offerSDP: OFFER }));
  // sdp-transform reads a lone payload such as 111 as a number, hence the String.
  expect(answer.media.map((section) => String(section.payloads))).toEqual([
    "111",
    payloads,
    payloads,
    payloads,
  ]);
  expect(answer.media[1]).toMatchObject({
    iceUfrag: "name",
    icePwd: "secret",
    setup: "active",
    direction: "recvonly",
    candidates: [{ transport: "udp", ip: "192.0.2.1", port: 4000 }],
  });
});

it("offers only the codecs that the service was told of, and no section names", () => {
  const [audio, video] = parse(rewriteLocalOffer(OFFER, clientAbility, serverAbility)).media;
  expect(audio.fmtp[0].config).toBe("minptime=10;sprop-stereo=1;stereo=1");
  // The order is that of the abilities, each codec followed by its repair payload; red 116 is
  // dropped.
  expect(video.payloads).toBe("108 109 96 97");
  // Extension 1, which carries the mid, is gone, while 3 stays although the abilities list no
  // extensions.
  expect(video.ext?.map(({ value }) => value)).toEqual([3]);
});

it("asks for reference times with each codec, and for no H.264 that can't be decoded", () => {
  const [, video] = parse(rewriteReceivingOffer(OFFER, false)).media;
  // Without H.264 decoding, 108 goes together with its repair payload 109.
  expect(video.payloads).toBe("96 97 116");
  // Only the type is printed, so "nack" and "nack pli" both show as "96 nack"; rrtr is the added
  // one.
  expect(video.rtcpFb?.map(({ payload, type }) => `${payload} ${type}`)).toEqual([
    "96 nack",
    "96 nack",
    "96 rrtr",
  ]);
  // With H.264 decoding, 108 stays and its own parameters are kept in front of the added one.
  expect(parse(rewriteReceivingOffer(OFFER, true)).media[1].fmtp).toContainEqual({
    payload: 108,
    config: "profile-level-id=42e01f;sps-pps-idr-in-keyframe=1",
  });
});
