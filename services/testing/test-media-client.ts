/*
 * Plays a browser's part towards the media service, over real sockets. Requests go out on a
 * WebSocket under a running number, by which their answers resolve; frames without a number are
 * kept as pushes that can be looked up later. Media takes a UDP socket: a check goes first, a DTLS
 * handshake yields the keys, and from then on packets are encrypted on the way out and decrypted
 * on the way in. The connection from join() or openConnection() must stand before packets or
 * control data are sent.
 */
import { createSocket } from "node:dgram";
import { once } from "node:events";
import {
  SIGNAL_PATH,
  type ClientAbility,
  type DownlinkSsrcs,
  type IncomingSignalFrame,
  type JoinAnswer,
  type PublishedUsersPush,
  type PublishState,
  type ServerAbility,
} from "#media/protocol";
import {
  classes,
  Event,
  Message,
  methods,
  RTCDtlsFingerprint,
  RTCDtlsParameters,
  RTCDtlsTransport,
  type RTCIceTransport,
  type RtpHeader,
} from "werift";
import { WebSocket } from "ws";
import { MESSAGING_APP_ID } from "../settings.ts";
import { ArrivalTimes } from "../media/forwarding/arrival-times.ts";
import { findExtension, readRtp, type RtpHead } from "../media/forwarding/rtp-packet.ts";
import { countWholeNumbers } from "../media/forwarding/secure-transport.ts";

export const SOUND_PAYLOAD = 111;
export const PICTURE_PAYLOAD = 108;
export const REPAIR_PAYLOAD = 109;

const CHECK_INTERVAL_MS = 2500;
const ARRIVAL_REPORT_INTERVAL_MS = 100;
/** The numbers of the header extensions. */
const LEVEL_EXTENSION = 1;
const ARRIVAL_EXTENSION = 3;
const SOUND_LEVEL = "urn:ietf:params:rtp-hdrext:ssrc-audio-level";
const ARRIVAL_TIMES = "http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01";

/** First bytes of H.264 units: the parameters before a key frame, and a part of another picture. */
export const KEY_FRAME_START = 0x67;
/**
 * The low five bits name the kind of unit: 0x67 & 0x1f is 7, a sequence parameter set, and 0x41 &
 * 0x1f is 1, a slice outside an IDR picture.
 */
export const PICTURE_PART = 0x41;

interface SentPacket {
  readonly ssrc: number;
  readonly payloadType: number;
  readonly sequence: number;
  readonly timestamp: number;
  readonly payload: Buffer;
  /** Decibels below the loudest. */
  readonly soundLevel?: number;
}

/** A media client of few words: one signal socket and one connection, as a browser opens them, without any media. */
export class TestMediaClient {
  static async connect(
    port: number,
    user: { userID: string; userSig: string },
    path: string = SIGNAL_PATH,
  ): Promise<TestMediaClient> {
    const client = new TestMediaClient(port, user, path);
    await once(client.socket, "open");
    return client;
  }

  readonly socket: WebSocket;
  readonly pushes: IncomingSignalFrame[] = [];
  readonly packets: RtpHead[] = [];
  tinyId = "";
  /** Receiving costs more than sending: who only wants load doesn't read. */
  readsPackets = true;
  onPacket: (packet: RtpHead) => void = (packet) => void this.packets.push(packet);
  onControl: (packets: Buffer) => void = () => {};

  readonly udp = createSocket("udp4");
  private transport!: RTCDtlsTransport;
  private datagrams = new Event<[Buffer]>();
  private check: Buffer = Buffer.alloc(0);
  private checks: NodeJS.Timeout | undefined;
  private arrivalReports: NodeJS.Timeout | undefined;
  private service!: { address: string; port: number };
  private sequence = 0;
  private transportSequence = 0;
  /**
   * Requests without an answer yet, by their number. Nothing here rejects: if the answer doesn't
   * come, the promise stays open.
   */
  private readonly waiting = new Map<number, (frame: IncomingSignalFrame<never>) => void>();

  private constructor(
    port: number,
    private readonly user: { userID: string; userSig: string },
    path: string,
  ) {
    const query = new URLSearchParams({
      sdkAppId: String(MESSAGING_APP_ID),
      userId: user.userID,
      userSig: user.userSig,
    });
    this.socket = new WebSocket(`ws://127.0.0.1:${port}${path}?${query}`);
    this.socket.on("message", (bytes: Buffer) => this.handleFrame(bytes.toString()));
    this.socket.on("error", () => {});
    this.udp.on("message", (datagram) => this.handleDatagram(datagram));
    this.udp.on("error", () => {});
  }

  ask<Data>(cmd: string, data: object = {}): Promise<IncomingSignalFrame<Data>> {
    const seq = ++this.sequence;
    this.socket.send(JSON.stringify({ cmd, data, userId: this.user.userID, seq }));
    // The answer can't overtake this entry, since messages are handled in a later turn of the
    // event loop. An answer with an error code resolves as well; checking it is up to the caller.
    return new Promise((resolve) => this.waiting.set(seq, resolve));
  }

  /** Resolves with the first push of a kind that fits, also one that came before. */
  async push<Data>(cmd: number, fits: (data: Data) => boolean = () => true): Promise<Data> {
    // The constructor's listener was added first, so a new frame is in the list before this loop
    // looks again. What fits stays in the list, and a second call with the same condition finds
    // the same push.
    for (;;) {
      const found = this.pushes.find((push) => push.cmd === cmd && fits(push.data as Data));
      if (found) return found.data as Data;
      await once(this.socket, "message");
    }
  }

  /** Resolves once somebody is announced with these bits. */
  publisher(userId: string, flag: number) {
    // The bits have to be equal, not merely contained: whoever is announced with 3 doesn't fit a
    // wait for 1.
    return this.push<PublishedUsersPush>(23, ({ userList }) =>
      userList.some((user) => user.userId === userId && user.flag === flag),
    );
  }

  askToJoin(roomId: string, ability: ClientAbility, userSig = this.user.userSig) {
    return this.ask<JoinAnswer>("join/v2", {
      roomId,
      useStringRoomId: true,
      userSig,
      qvmrRole: 20,
      qvmrScene: 1,
      ability,
    });
  }

  async join(roomId: string): Promise<JoinAnswer> {
    // createAbility() has to come before openConnection(): it sets up the certificate whose
    // fingerprint is announced here and which the handshake then presents.
    const answer = await this.askToJoin(roomId, await createAbility());
    if (answer.code !== 0) throw new Error(`The join was refused: ${answer.code}`);
    this.tinyId = answer.tinyId!;
    await this.openConnection(answer.data.ability!);
    return answer.data;
  }

  async openConnection({ ice, dtls, candidates }: ServerAbility): Promise<void> {
    const { ip, port } = candidates.at(-1)!;
    this.service = { address: ip, port };
    // A new event cuts off the transport of an earlier connection, which would otherwise hear the
    // handshake of the next one.
    this.datagrams = new Event<[Buffer]>();
    const iceTransport = {
      role: "controlling",
      connection: {
        onData: this.datagrams,
        send: async (datagram: Buffer) => this.send(datagram),
        close: async () => {},
      },
    } as unknown as RTCIceTransport;
    this.transport = new RTCDtlsTransport({}, iceTransport, RTCDtlsTransport.localCertificate, [7]);
    const fingerprint = new RTCDtlsFingerprint(dtls.hash, dtls.fingerprint);
    this.transport.setRemoteParams(new RTCDtlsParameters([fingerprint], "client"));
    this.transport.role = "server";
    // Awaited only after the first check. A DTLS server waits for the other side to begin, and no
    // datagram can come in until the first send has bound the UDP socket to a port.
    const connected = this.transport.start();

    this.check = writeCheck(ice.ufrag, ice.password);
    this.checkWay();
    // Without this, a second connection would leave the timer of the first running, out of reach
    // of close().
    clearInterval(this.checks);
    this.checks = setInterval(() => this.checkWay(), CHECK_INTERVAL_MS);
    await connected;
    countWholeNumbers(this.transport);
  }

  /** Asks whether the service is there, as browsers do every few seconds. */
  checkWay(): void {
    this.send(this.check);
  }

  /** Sound under the SSRC 10, pictures under 20 with repairs under 21, small ones under 30, screens under 40. */
  publish(state: Partial<PublishState> = { audio: true, bigVideo: true }, firstSsrc = 10) {
    // With 100 as the first SSRC and only auxVideo in the state, sound gets 100, pictures 110 and
    // 111, small ones 0 and 0, screens 130 and 131. Sound and pictures get their numbers whatever
    // the state says.
    return this.ask("publish/v2", {
      audioSsrc: firstSsrc,
      audioRtxSsrc: 0,
      bigVideoSsrc: firstSsrc + 10,
      bigVideoRtxSsrc: firstSsrc + 11,
      smallVideoSsrc: state.smallVideo ? firstSsrc + 20 : 0,
      smallVideoRtxSsrc: state.smallVideo ? firstSsrc + 21 : 0,
      auxVideoSsrc: state.auxVideo ? firstSsrc + 30 : 0,
      auxVideoRtxSsrc: state.auxVideo ? firstSsrc + 31 : 0,
      state,
      muteState: {},
    });
  }

  subscribe(srcTinyId: string, ssrc: DownlinkSsrcs, auxVideo = false) {
    const wanted = { audio: true, bigVideo: true, smallVideo: false, auxVideo };
    return this.ask("subscribe/v3", {
      srcTinyId,
      srcUserId: "",
      customData: false,
      ssrc,
      ...wanted,
    });
  }

  sendPacket({ ssrc, payloadType, sequence, timestamp, payload, soundLevel }: SentPacket): void {
    // Twelve bytes of RTP header, four that open the extensions and eight for the extensions
    // themselves. Bytes among these that stay 0 count as padding.
    const header = Buffer.alloc(24);
    header[0] = 0x90;
    // The marker stays clear unless the caller adds 128: 108 would become 236.
    header[1] = payloadType;
    // Masked because a number past the range throws: 65536 goes out as 0. The SSRC isn't masked
    // and has to fit 32 bits.
    header.writeUInt16BE(sequence & 0xffff, 2);
    header.writeUInt32BE(timestamp >>> 0, 4);
    header.writeUInt32BE(ssrc, 8);
    // 0xbede marks extensions with one-byte heads, and 2 is their length in words of four bytes.
    header.writeUInt32BE(0xbede0002, 12);
    // Numbers all packets of the connection, so that the service can tell when they arrived.
    header[16] = 0x31;
    // In 0x31, 3 is ARRIVAL_EXTENSION and 1 the length less one, so two bytes follow, at 17 and
    // 18. A change of the constant has to be made there too.
    header.writeUInt16BE(this.transportSequence++ & 0xffff, 17);
    // The low half of the head is 0 for a single byte: a level of 30 gives 0x10 at 19 and 0x1e at
    // 20.
    if (soundLevel !== undefined) header.set([LEVEL_EXTENSION << 4, soundLevel], 19);
    const written = {
      ssrc,
      sequenceNumber: sequence & 0xffff,
      serializeSize: header.length,
      serialize: () => header,
    } as unknown as RtpHeader;
    this.send(this.transport.srtp.encrypt(payload, written));
  }

  /** Tells the service when each packet arrives, as browsers do, by any clock. Headers aren't encrypted. */
  reportArrivals(readClock = () => performance.now()): void {
    const times = new ArrivalTimes();
    // A listener of its own, so arrivals are noted even while readsPackets is false.
    this.udp.on("message", (datagram) => {
      const isMedia = datagram[0] >= 128 && !(datagram[1] >= 192 && datagram[1] <= 223);
      const extensions = isMedia && readRtp(datagram)?.extensions;
      const position = extensions ? findExtension(extensions, ARRIVAL_EXTENSION, 2) : -1;
      if (extensions && position >= 0) {
        times.add(extensions.readUInt16BE(position), readClock());
      }
    });
    this.arrivalReports = setInterval(() => {
      const report = times.report(1);
      if (report) this.sendControl(report);
    }, ARRIVAL_REPORT_INTERVAL_MS);
  }

  sendControl(packets: Buffer): void {
    this.send(this.transport.srtcp.encrypt(packets));
  }

  send(datagram: Buffer): void {
    this.udp.send(datagram, this.service.port, this.service.address, () => {});
  }

  close(): void {
    // Timers go first, because a send on a closed UDP socket throws. So does closing it twice.
    clearInterval(this.checks);
    clearInterval(this.arrivalReports);
    this.socket.close(1000);
    this.udp.close();
  }

  private handleFrame(text: string): void {
    const frame = JSON.parse(text) as IncomingSignalFrame<never>;
    if (frame.seq === undefined) {
      this.pushes.push(frame);
      return;
    }
    this.waiting.get(frame.seq)?.(frame);
    this.waiting.delete(frame.seq);
  }

  private handleDatagram(datagram: Buffer): void {
    const [kind] = datagram;
    // First bytes from 20 to 63 are DTLS. They are passed on before the look at readsPackets, so a
    // client that reads no media still completes its handshake. Media has to wait for that, as the
    // keys come from it.
    if (kind >= 20 && kind <= 63) this.datagrams.execute(datagram);
    if (kind < 128 || !this.readsPackets || this.transport.state !== "connected") return;

    // RTCP has its packet type, 192 to 223, in the second byte. Sound with the marker set has 128
    // + 111 = 239 there and so counts as media.
    const isControl = datagram[1] >= 192 && datagram[1] <= 223;
    const { srtcp, srtp } = this.transport;
    const packet = decrypt(isControl ? srtcp : srtp, datagram);
    if (!packet) return;
    if (isControl) this.onControl(packet);
    else this.onPacket(readRtp(packet)!);
  }
}

/** Undefined for what was still on its way to whoever had the port before. */
function decrypt(
  session: { decrypt(datagram: Buffer): Buffer },
  datagram: Buffer,
): Buffer | undefined {
  try {
    return session.decrypt(datagram);
  } catch {
    return undefined;
  }
}

/** What a browser says of itself, as far as the service reads it. */
export async function createAbility(): Promise<ClientAbility> {
  const certificate = await RTCDtlsTransport.SetupCertificate();
  const [{ algorithm, value }] = certificate.getFingerprints();
  const extensions = [{ id: ARRIVAL_EXTENSION, uri: ARRIVAL_TIMES }];
  const level = { id: LEVEL_EXTENSION, uri: SOUND_LEVEL };
  const h264 = {
    payload: PICTURE_PAYLOAD,
    codec: "H264",
    fmtp: "packetization-mode=1;profile-level-id=42e01f",
    rate: 90_000,
    rtx: REPAIR_PAYLOAD,
    rtcpfb: [],
  };
  const opus = {
    payload: SOUND_PAYLOAD,
    codec: "opus",
    fmtp: "",
    rate: 48_000,
    rtx: 0,
    rtcpfb: [],
  };
  return {
    ice: { ufrag: "test", password: "" },
    dtls: { hash: algorithm, fingerprint: value, setup: "actpass" },
    audio: { codecs: [opus], extensions: [...extensions, level] },
    video: { codecs: [h264], decoders: [h264], extensions },
    useDataChannel: false,
  };
}

/**
 * The receiver's name comes first and the sender's second; "test" is the ufrag that
 * createAbility() gives. The fingerprint goes last, since it covers all that precedes it.
 */
export function writeCheck(ufrag: string, password: string): Buffer {
  return new Message(methods.BINDING, classes.REQUEST)
    .setAttribute("USERNAME", `${ufrag}:test`)
    .setAttribute("USE-CANDIDATE", null)
    .addMessageIntegrity(Buffer.from(password))
    .addFingerprint().bytes;
}
