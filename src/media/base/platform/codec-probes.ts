/*
 * Finds which video codecs the browser names in a session description, separately for sending and
 * receiving. Each finder prepares a throwaway connection through a callback, and
 * `findOfferedCodecs` searches the text of its offer and closes it. No offer is applied or sent,
 * so no second peer is needed.
 */
import { isAddTransceiverSupported } from "./features.ts";

/** What a session description offers. */
export interface OfferedCodecs {
  h264: boolean;
  vp8: boolean;
  h265: boolean;
}

const NONE: OfferedCodecs = { h264: false, vp8: false, h265: false };

/** The video codecs that this browser offers to send. */
export function findSentCodecs(): Promise<OfferedCodecs> {
  return findOfferedCodecs(async (connection) => {
    const canvas = document.createElement("canvas");
    canvas.getContext("2d");
    // At a rate of 0 no picture is captured by itself; the offer needs only a track.
    const stream = canvas.captureStream(0);
    const [track] = stream.getVideoTracks();
    connection.addTrack(track, stream);
    try {
      return await connection.createOffer();
    } finally {
      track.stop();
    }
  });
}

/** The video codecs that this browser offers to receive. */
export function findReceivedCodecs(): Promise<OfferedCodecs> {
  return findOfferedCodecs((connection) => {
    if (!isAddTransceiverSupported()) return connection.createOffer({ offerToReceiveVideo: true });

    connection.addTransceiver("video", { direction: "recvonly" });
    return connection.createOffer();
  });
}

async function findOfferedCodecs(
  createOffer: (connection: RTCPeerConnection) => Promise<RTCSessionDescriptionInit>,
): Promise<OfferedCodecs> {
  let connection: RTCPeerConnection | undefined;
  try {
    connection = new RTCPeerConnection();
    const { sdp = "" } = await createOffer(connection);
    const offer = sdp.toLowerCase();
    return {
      h264: offer.includes("h264"),
      vp8: offer.includes("vp8"),
      h265: offer.includes("h265"),
    };
  } catch {
    // A failure counts as no codecs. Callers get the shared `NONE` itself, so they must not change
    // it.
    return NONE;
  } finally {
    connection?.close();
  }
}
