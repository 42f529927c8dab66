/*
 * Checks how receive sections are opened, reused and given up, and how overlapping negotiations
 * are put in order. A fake connection builds its SDP from a list of transceivers and counts the
 * answers it takes. The helper around it wires that connection to the real sections class and
 * draws predictable SSRCs. Expectations inside the fake may fail in the middle of an addition,
 * where the class catches them, so some tests also check that no error was logged.
 */
import { parse } from "sdp-transform";
import { expect, it, vi } from "vitest";
import type { ClientAbility, ServerAbility } from "../../protocol/index.ts";
import { MediaSections } from "./media-sections.ts";

/**
 * Payload and parameters match the SDP that the fake writes, so codecs are found in both places.
 */
const codec = { payload: 108, codec: "H264", fmtp: "a=1", rate: 90_000, rtx: 0, rtcpfb: [] };
const video = { codecs: [codec], decoders: [codec], extensions: [] };
const ability = { ice: {}, dtls: {}, audio: { codecs: [] }, video, candidates: [] };

/** Keeps sections as a browser does, and takes every description as it comes. */
class FakeConnection {
  /**
   * These four stand for the sections that send, so the first received user gets 4, 5 and 6.
   */
  readonly transceivers = ["audio", "video", "video", "video"].map(createTransceiver);
  /**
   * Must come after the transceivers, which the description is built from.
   */
  localDescription = { sdp: this.describe() };
  remoteDescription = { sdp: this.describe() };
  negotiations = 0;

  getTransceivers() {
    return this.transceivers;
  }

  getReceivers() {
    // Plain texts instead of receivers, so a test can compare places by name.
    return this.transceivers.map(({ mid }) => `receiver ${mid}`);
  }

  /**
   * Each sender has a track, because a limit counts as a start rate only where one is being sent.
   */
  getSenders() {
    return this.transceivers.map(() => ({
      track: {},
      getParameters: () => ({ encodings: [{}] }),
      setParameters: async () => {},
    }));
  }

  async createOffer() {
    return { type: "offer", sdp: this.describe() };
  }

  async setLocalDescription(description: { sdp: string }) {
    this.localDescription = description;
  }

  async setRemoteDescription(description: { sdp: string }) {
    this.remoteDescription = description;
    // Counts answers, as each complete negotiation applies exactly one.
    this.negotiations++;
    // An answer must have as many sections as the offer before it, and must not use those that the
    // offer calls inactive.
    const { media } = parse(description.sdp);
    const offered = parse(this.localDescription.sdp).media;
    expect(media).toHaveLength(offered.length);
    // As Firefox wants it.
    const unused = offered.flatMap(({ direction }, index) =>
      direction === "inactive" ? index : [],
    );
    expect(unused.map((index) => media[index].direction)).toEqual(unused.map(() => "inactive"));
    // The current direction follows only now, as in a browser. A section can be reused only when
    // both directions are inactive.
    for (const transceiver of this.transceivers) {
      transceiver.currentDirection = transceiver.direction;
    }
  }

  private describe(): string {
    const sections = this.transceivers.map(({ kind, mid, direction }) =>
      [
        `m=${kind} 9 RTP 108`,
        "a=rtpmap:108 H264/90000",
        "a=fmtp:108 a=1",
        `a=${direction}`,
        `a=mid:${mid}`,
      ].join("\r\n"),
    );
    return ["v=0", "s=-", "t=0 0", "a=group:BUNDLE 0", ...sections, ""].join("\r\n");
  }
}

function createTransceiver(kind: string, index: number) {
  return { kind, mid: String(index), direction: "sendonly", currentDirection: "sendonly" };
}

function createSections() {
  let connection = new FakeConnection();
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const sections = new MediaSections({
    log: log as never,
    clientAbility: ability as unknown as ClientAbility,
    serverAbility: ability as unknown as ServerAbility,
    // Asked at each use, so the sections see the new connection after a replacement.
    getPeerConnection: () => connection as unknown as RTCPeerConnection,
    addTransceiver: (kind, direction) => {
      const transceiver = createTransceiver(kind, connection.transceivers.length);
      connection.transceivers.push({ ...transceiver, direction });
    },
    waitUntilUsable: async () => {},
    startReconnection: async () => {},
  });
  // Five numbers for each user: the first gets 1 to 5, the second 6 to 10, the third 11 to 15.
  let lastSsrc = 0;
  return {
    sections,
    log,
    getConnection: () => connection,
    add: (userId: string) =>
      sections.addDownlink({
        userId,
        tinyId: `tiny-${userId}`,
        takeSsrc: () => ({
          audio: ++lastSsrc,
          video: ++lastSsrc,
          videoRtx: ++lastSsrc,
          auxiliary: ++lastSsrc,
          auxiliaryRtx: ++lastSsrc,
        }),
      }),
    replaceConnection: () => {
      // The new connection must be in place before the reset. The reset forgets the answer but not
      // which user had which numbers.
      connection = new FakeConnection();
      sections.reset();
    },
  };
}

function listReceivers(sections: MediaSections, userId: string): string {
  return (sections.getReceiversByUserId(userId) as unknown as string[]).join();
}

it("negotiates once for users who come together, and gives the places of those who left to others", async () => {
  const { sections, getConnection, add } = createSections();
  await Promise.all([add("anna"), add("ben")]);
  // The first user to get sections sees that another is still arriving and leaves the negotiation
  // to that one.
  expect(getConnection().negotiations).toBe(1);
  expect(listReceivers(sections, "anna")).toBe("receiver 4,receiver 5,receiver 6");
  expect(listReceivers(sections, "ben")).toBe("receiver 7,receiver 8,receiver 9");

  await sections.removeDownlink("anna");
  const { media } = parse(getConnection().remoteDescription.sdp);
  // Section 5 is the picture of the user who left; it stays in the answer without SSRCs.
  expect(media[5]).toMatchObject({ direction: "inactive" });
  expect(media[5].ssrcs).toBeUndefined();

  await add("carla");
  expect(listReceivers(sections, "carla")).toBe("receiver 4,receiver 5,receiver 6");
  const { groups, media: next } = parse(getConnection().remoteDescription.sdp);
  // Still ten sections: the third user took over free ones and none were added.
  expect(groups?.[0].mids).toBe("0 1 2 3 4 5 6 7 8 9");
  // The third user's sound has SSRC 11, which names the stream, and the screen has 14.
  expect(next[6].ssrcs).toContainEqual({
    id: 14,
    attribute: "msid",
    value: "tiny-carla-11-aux tiny-carla-11-auxvideo",
  });
});

it("uses no section that is given up in the middle of a negotiation", async () => {
  const { sections, log, getConnection, add } = createSections();
  await add("anna");
  const connection = getConnection();
  const { createOffer } = connection;
  let leaving: Promise<void> | undefined;
  connection.createOffer = () => {
    // At this point the answer has already been copied with the leaving user's sections in use,
    // while the offer made next calls them inactive. The copy has to be brought in line with the
    // offer.
    leaving ??= sections.removeDownlink("anna");
    return createOffer.call(connection);
  };

  await add("ben");
  await leaving;
  expect(log.error).not.toHaveBeenCalled();
  // One for each of the two arrivals and one for the departure.
  expect(connection.negotiations).toBe(3);
  expect(listReceivers(sections, "ben")).toBe("receiver 7,receiver 8,receiver 9");
});

it("adds nobody to a negotiation that begins when the one before it ends", async () => {
  const { sections, log, getConnection, add } = createSections();
  await add("anna");
  const connection = getConnection();
  const { createOffer } = connection;
  let next: Promise<void> | undefined;
  connection.createOffer = async () => {
    // Firefox describes what is there a moment later.
    await new Promise(setImmediate);
    // A negotiation is running by now, so this call is queued and begins as soon as that one ends.
    next ??= sections.updateSDP();
    return createOffer.call(connection);
  };

  // The update comes first so that the new user finds it running and has to wait. When it ends,
  // the queued one may start before that user's turn, so the user must check again.
  await Promise.all([sections.updateSDP(), add("ben")]);
  await next;
  expect(log.error).not.toHaveBeenCalled();
  expect(listReceivers(sections, "ben")).toBe("receiver 7,receiver 8,receiver 9");
});

it("leaves somebody's sections alone when a user goes who had them on a lost connection", async () => {
  const { sections, getConnection, add, replaceConnection } = createSections();
  await add("anna");
  replaceConnection();
  await add("ben");
  await sections.removeDownlink("anna");
  // Both users were noted under 4 to 6. Numbers that somebody else holds aren't freed, so the
  // direction stays.
  expect(getConnection().transceivers[4].direction).toBe("recvonly");
  expect(listReceivers(sections, "ben")).toBe("receiver 4,receiver 5,receiver 6");
});

it("negotiates a start rate only when it is another one, and the same for all pictures", async () => {
  const { sections, getConnection, add } = createSections();
  // The first 900 is new, the second changes nothing, and 8000 is cut to 5000: two negotiations.
  for (const bigVideo of [900, 900, 8000]) await sections.setBandwidth({ bigVideo });
  expect(getConnection().negotiations).toBe(2);

  await add("anna");
  const { media } = parse(getConnection().remoteDescription.sdp);
  const pictures = media.filter(({ type }) => type === "video");
  const described = pictures.flatMap(({ fmtp }) => fmtp.map(({ config }) => config));
  // The new rate replaces the old one instead of joining it, and the sections added for the user
  // get it too.
  expect(described).toEqual(pictures.map(() => "a=1;x-google-start-bitrate=5000"));
});
