/*
 * Links browser pages in pairs over WebRTC while their media passes through UDP sockets of this
 * process. Each pair gets two sockets, one standing for either page, and each description is
 * rewritten so that the other end knows only that socket's address. Offer and answer travel
 * through page evaluation, without a signalling server. Functions given to `evaluate` run inside
 * the page, so they share state through its globals and get other values as arguments.
 */
import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";
import { networkInterfaces } from "node:os";

import type { Page } from "@playwright/test";

import {
  BadNetwork,
  type Disturbance,
  GOOD_NETWORK,
} from "../services/media/forwarding/bad-network.ts";

declare const directConnections: Map<number, RTCPeerConnection>;

/** In a second. As much as calls over the service send. */
const MOST_BITS = { picture: 1_200_000, sound: 40_000 };

/** A call without any service: each page is connected to each other one. The first one's line can be disturbed. */
export class DirectCall {
  static async open(pages: readonly Page[]): Promise<DirectCall> {
    const call = new DirectCall();
    // All pages need their stream and map before the first pair is connected, as `describeEnd`
    // reads both.
    for (const page of pages) await page.evaluate(openDevices);
    for (const [index, page] of pages.entries()) {
      for (const [earlierIndex, earlier] of pages.slice(0, index).entries()) {
        // The earlier page calls: three pages give 0-1, 0-2 and 1-2. So page 0 is never the
        // callee, and `connect` need only look at the caller's index.
        await call.connect([earlier, earlierIndex], [page, index]);
      }
    }
    return call;
  }

  private readonly line = new BadNetwork();
  private readonly sockets: Socket[] = [];

  disturb(disturbance: Partial<Disturbance>): void {
    // Starts from the good network each time, so values of an earlier call don't linger.
    this.line.change({ ...GOOD_NETWORK, ...disturbance });
  }

  close(): void {
    for (const socket of this.sockets) socket.close();
  }

  private async connect(
    [caller, callerIndex]: readonly [Page, number],
    [callee, calleeIndex]: readonly [Page, number],
  ): Promise<void> {
    const [callerDoor, calleeDoor] = [await this.openDoor(), await this.openDoor()];
    // The callee sends to the caller's door, so what arrives there is on its way to page 0; the
    // next line handles the opposite way.
    this.join(callerDoor, calleeDoor, callerIndex === 0 ? "to" : undefined);
    this.join(calleeDoor, callerDoor, callerIndex === 0 ? "from" : undefined);
    const offer = await caller.evaluate(describeEnd, { other: calleeIndex, bits: MOST_BITS });
    const answer = await callee.evaluate(describeEnd, {
      other: callerIndex,
      bits: MOST_BITS,
      offer: leadTo(callerDoor, offer),
    });
    await caller.evaluate(
      ([other, sdp]) => directConnections.get(other)!.setRemoteDescription({ type: "answer", sdp }),
      [calleeIndex, leadTo(calleeDoor, answer)] as const,
    );
  }

  private async openDoor(): Promise<Door> {
    const socket = createSocket("udp4");
    this.sockets.push(socket);
    socket.bind(0, findAddress());
    // The system picks the port, which `leadTo` can read only once the socket is bound.
    await once(socket, "listening");
    return { socket };
  }

  /** A page stands behind its door. What comes to the door from elsewhere is for the page. */
  private join(door: Door, otherDoor: Door, direction: "to" | "from" | undefined): void {
    door.socket.on("message", (datagram, { address, port }) => {
      // Whoever knocks here knows this door as the page's address, and is the page behind the other one.
      otherDoor.page ??= { address, port };
      const deliver = () => {
        // Looked up on delivery: until this page has sent something itself, its address is unknown
        // and the datagram is dropped.
        const { page } = door;
        // Sent from the other door, the address this page knows as its peer. With the empty
        // callback, a failed send raises no error event.
        if (page) otherDoor.socket.send(datagram, page.port, page.address, () => {});
      };
      if (direction) this.line.carry(direction, undefined, datagram.length, deliver);
      else deliver();
    });
  }
}

/** Stands for a page: whatever another one sends here reaches it. */
interface Door {
  readonly socket: Socket;
  page?: { readonly address: string; readonly port: number };
}

async function openDevices(): Promise<void> {
  const video = { width: 640, height: 480, frameRate: 15 };
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true, video });
  Object.assign(globalThis, { directConnections: new Map(), ownStream: stream });
}
declare const ownStream: MediaStream;

/** Answers the offer, or makes one. */
async function describeEnd({
  other,
  bits,
  offer,
}: {
  other: number;
  bits: typeof MOST_BITS;
  offer?: string;
}): Promise<string> {
  const connection = new RTCPeerConnection();
  directConnections.set(other, connection);
  connection.addEventListener("track", ({ track }) => {
    const player = document.createElement(track.kind as "video");
    player.srcObject = new MediaStream([track]);
    player.muted = track.kind === "video";
    document.body.append(player);
    void player.play();
  });
  // Must come before the tracks are added, so that they take the places the offer has opened.
  if (offer) await connection.setRemoteDescription({ type: "offer", sdp: offer });
  for (const track of ownStream.getTracks()) connection.addTrack(track, ownStream);
  for (const transceiver of connection.getTransceivers()) {
    if (transceiver.sender.track?.kind !== "video") continue;
    const { codecs } = RTCRtpReceiver.getCapabilities("video")!;
    // H264 gives 0 and others 1; the sort is stable, so the rest keep the browser's order.
    const isLast = ({ mimeType }: RTCRtpCodec) => Number(mimeType !== "video/H264");
    transceiver.setCodecPreferences(codecs.toSorted((a, b) => isLast(a) - isLast(b)));
  }
  await connection.setLocalDescription();
  for (const sender of connection.getSenders()) {
    const parameters = sender.getParameters();
    const maxBitrate = sender.track?.kind === "video" ? bits.picture : bits.sound;
    for (const encoding of parameters.encodings) encoding.maxBitrate = maxBitrate;
    await sender.setParameters(parameters);
  }
  // The event also fires when gathering begins, hence the loop.
  while (connection.iceGatheringState !== "complete") {
    await new Promise((resolve) =>
      connection.addEventListener("icegatheringstatechange", resolve, { once: true }),
    );
  }
  return connection.localDescription!.sdp;
}

/** Has all that is sent to the described end pass its door. */
function leadTo({ socket }: Door, description: string): string {
  const { address, port } = socket.address();
  const candidate = `a=candidate:1 1 udp 2130706431 ${address} ${port} typ host`;
  // The page's own candidates go, or the ends could bypass the doors. The door's line is put
  // before each `ice-ufrag` line, so each media section that has one gets it.
  return description
    .replace(/a=candidate:.*\r\n/g, "")
    .replaceAll(/a=ice-ufrag:/g, `${candidate}\r\na=ice-ufrag:`);
}

/** Some browsers never try a loopback address. */
function findAddress(): string {
  const entries = Object.values(networkInterfaces()).flatMap((found) => found ?? []);
  const found = entries.find(({ family, internal }) => family === "IPv4" && !internal);
  return found?.address ?? "127.0.0.1";
}
