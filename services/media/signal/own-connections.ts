/*
 * Answers the session offers of clients that open a separate connection for each direction.
 * Publishing puts one uplink on the member and feeds its streams to the member's sources;
 * subscribing opens a downlink and hands it to the room's subscription. Both read the offer,
 * choose media, open the connection and only then touch the room, because the opening takes time
 * and may end in a refusal. The written answer describes the same media and numbers that
 * forwarding was given.
 */
import { randomInt } from "node:crypto";
import {
  AnswerCode,
  MEDIA_KINDS,
  type DownlinkSsrcs,
  type PublishRequest,
  type SessionAnswer,
  type SubscribeRequest,
  type WantedMedia,
} from "#media/protocol";
import { Refusal } from "../../requests/refusal.ts";
import { canUseH264, chooseMedia, toClientEnd, type ChosenMedia } from "../rooms/abilities.ts";
import type { Rooms, Seat } from "../rooms/rooms.ts";
import { readOffer, writeAnswer, type Offer } from "./session-descriptions.ts";

/** For clients without the shared connection: one up, and one down for each member that they watch. */
export class OwnConnections {
  constructor(private readonly rooms: Rooms) {}

  async publish(
    seat: Seat,
    { sdp, state }: Pick<PublishRequest, "sdp" | "state">,
  ): Promise<SessionAnswer> {
    const offer = readValidOffer(sdp);
    const media = chooseMedia(offer.media);
    // Such a client can't change its codec later, and everybody can decode this one.
    media.video.codecs = media.video.codecs.filter(({ codec }) => codec.toLowerCase() === "vp8");
    // Both lists are narrowed before the connection opens and the answer is written, as both are
    // made from this object.
    media.video.decoders = media.video.codecs;

    const { room, member } = seat;
    const { connection, service } = await this.open(seat, offer, media);
    const { forwarding } = this.rooms;
    // The old uplink closes only once the new one is open. If opening fails, the member keeps
    // publishing over the old one.
    if (member.uplinkConnection) forwarding.close(member.uplinkConnection);
    member.uplinkConnection = connection;
    // Kinds and offer sections are matched by position: the kind at index 0 takes streams[0].
    // Changing the order of MEDIA_KINDS would feed streams to the wrong sources. Sections without
    // a number are skipped.
    MEDIA_KINDS.forEach((kind, section) => {
      const stream = offer.streams[section];
      if (!stream?.ssrc) return;
      const source = member.sources[kind];
      forwarding.feed({ source, isPicture: kind !== "audio", connection, ...stream });
    });
    room.setPublished(member, state);
    return { type: "answer", sdp: writeAnswer(offer, media, service) };
  }

  async subscribe(
    seat: Seat,
    request: Pick<SubscribeRequest, "sdp" | "srcTinyId">,
    wanted: WantedMedia,
  ): Promise<SessionAnswer> {
    const offer = readValidOffer(request.sdp);
    const media = chooseMedia(offer.media);
    const { room, member } = seat;
    const { connection, service } = await this.open(seat, offer, media);
    // Looked up after the wait, because the publisher may have left during it. The connection is
    // closed then, as no subscription would hold it.
    const publisher = room.find(request.srcTinyId);
    if (!publisher) {
      this.rooms.forwarding.close(connection);
      throw new Refusal(AnswerCode.BAD_REQUEST, "Nobody here has this number");
    }

    if (!canUseH264(media.video.decoders)) room.turnToVp8();
    const ssrcs = drawSsrcs();
    room.subscribe(member, { publisher, connection, ssrcs, wanted });
    // The client learns the drawn numbers from this list, so they must be those given to the
    // subscription. Audio has no retransmission number, hence 0.
    const streams = [
      { ssrc: ssrcs.audioSsrc, rtxSsrc: 0 },
      { ssrc: ssrcs.bigVideoSsrc, rtxSsrc: ssrcs.bigVideoRtxSsrc },
      { ssrc: ssrcs.auxVideoSsrc, rtxSsrc: ssrcs.auxVideoRtxSsrc },
    ];
    return { type: "answer", sdp: writeAnswer(offer, media, service, streams) };
  }

  private async open({ name, member }: Seat, offer: Offer, media: ChosenMedia) {
    // Kept to notice a change of socket during the wait. The connection just opened is closed if
    // the member now belongs to another client.
    const { client } = member;
    const clientEnd = toClientEnd(member.userId, offer.media, media);
    const opened = await this.rooms.forwarding.open(clientEnd, name);
    if (client && member.client === client) return opened;

    this.rooms.forwarding.close(opened.connection);
    throw new Refusal(AnswerCode.NOT_IN_ROOM, "Another socket has taken over");
  }
}

function readValidOffer(sdp: string): Offer {
  const offer = readOffer(sdp);
  if (!offer) throw new Refusal(AnswerCode.BAD_REQUEST, "The offer has no sound and picture");
  return offer;
}

/** They only have to differ within one connection. */
function drawSsrcs(): DownlinkSsrcs {
  // The upper bound is excluded, so the largest start is 0xfffffeff and the last number
  // 0xffffff03, which still fits 32 bits. None is 0, which elsewhere means no stream. A start of
  // 1000 gives 1000 to 1004.
  const first = randomInt(1, 0xffffff00);
  return {
    audioSsrc: first,
    bigVideoSsrc: first + 1,
    bigVideoRtxSsrc: first + 2,
    auxVideoSsrc: first + 3,
    auxVideoRtxSsrc: first + 4,
  };
}
