import {
  classes,
  DtlsClient,
  Event,
  Message,
  methods,
  parseMessage,
  RTCDtlsFingerprint,
  RTCDtlsParameters,
  RTCDtlsTransport,
  type RTCIceTransport,
  type RtpHeader,
} from "werift";
import { unwrapSequence } from "./rtp-packet.ts";

/** AES-GCM with 128 bits: every browser takes it, and it is the cheapest. */
const SRTP_PROFILE = 7;

/** Packets of a stream are numbered with 16 bits. */
const NUMBERS = 0x10000;

export interface Fingerprint {
  readonly hash: string;
  readonly value: string;
}

/** The only file that knows the library for handshakes, encrypted packets and connection checks. */
export class SecureTransport {
  /** The certificate is made once for the whole process. */
  static async fingerprint(): Promise<Fingerprint> {
    const certificate = await RTCDtlsTransport.SetupCertificate();
    const [{ algorithm, value }] = certificate.getFingerprints();
    return { hash: algorithm, value };
  }

  private readonly datagrams = new Event<[Buffer]>();
  private readonly transport: RTCDtlsTransport;

  constructor(client: Fingerprint, send: (datagram: Buffer) => void) {
    const iceTransport = {
      role: "controlled",
      connection: {
        onData: this.datagrams,
        send: async (datagram: Buffer) => send(datagram),
        close: async () => {},
      },
    } as unknown as RTCIceTransport;
    const { localCertificate } = RTCDtlsTransport;
    this.transport = new RTCDtlsTransport({}, iceTransport, localCertificate, [SRTP_PROFILE]);
    this.transport.setRemoteParams(
      new RTCDtlsParameters([new RTCDtlsFingerprint(client.hash, client.value)], "server"),
    );
    // As the server the library loses handshakes whose datagrams are lost or doubled.
    this.transport.role = "client";
  }

  get isConnected(): boolean {
    return this.transport.state === "connected";
  }

  /** Rejects when the handshake fails, also because of a certificate that the client has not announced. */
  async start(): Promise<void> {
    const handshake = this.transport.start();
    this.speakAtOnce();
    await handshake;
    countWholeNumbers(this.transport);
  }

  /** Nothing more is taken once connected: one forged datagram would end the connection. */
  handleHandshake(datagram: Buffer): void {
    if (!this.isConnected) this.datagrams.execute(datagram);
  }

  /** The library lets a tenth of a second pass before its first word, though the browser is there already. */
  private speakAtOnce(): void {
    const client = this.transport.dtls;
    if (!(client instanceof DtlsClient)) return;

    const speaking = client.connect();
    client.connect = () => speaking;
    // The library asks for the outcome only after its pause. An earlier failure must not end the thread.
    speaking.catch(() => {});
  }

  /** Throws when the packet is not the client's. */
  decryptRtp(datagram: Buffer): Buffer {
    return this.transport.srtp.decrypt(datagram);
  }

  decryptRtcp(datagram: Buffer): Buffer {
    return this.transport.srtcp.decrypt(datagram);
  }

  encryptRtp(header: Buffer, payload: Buffer): Buffer {
    return this.transport.srtp.encrypt(payload, new WrittenHeader(header) as unknown as RtpHeader);
  }

  encryptRtcp(packets: Buffer): Buffer {
    return this.transport.srtcp.encrypt(packets);
  }
}

/**
 * A packet is encrypted with its whole number and brings the last 16 bits of it: the one nearest to the last packet's is
 * meant. The library loses count where many packets are missing as these bits begin anew, and what follows can't be read.
 */
export function countWholeNumbers({ srtp }: RTCDtlsTransport): void {
  for (const context of [srtp.localContext, srtp.remoteContext]) {
    context.updateRolloverCount = followNumber;
  }
}

/** How far a stream has come, as the library remembers it. */
interface StreamPosition {
  /** How often its numbers have begun anew. */
  rolloverCounter: number;
  lastSequenceNumber: number;
  rolloverHasProcessed?: boolean;
}

function followNumber(sequence: number, position: StreamPosition): void {
  const last = position.rolloverCounter * NUMBERS + position.lastSequenceNumber;
  const whole = position.rolloverHasProcessed ? unwrapSequence(sequence, last) : sequence;
  position.rolloverCounter = Math.max(0, Math.floor(whole / NUMBERS));
  position.lastSequenceNumber = sequence;
  position.rolloverHasProcessed = true;
}

/** A header that is written already, in the form in which the library asks for it. */
class WrittenHeader {
  readonly ssrc: number;
  readonly sequenceNumber: number;
  readonly serializeSize: number;

  constructor(private readonly bytes: Buffer) {
    this.ssrc = bytes.readUInt32BE(8);
    this.sequenceNumber = bytes.readUInt16BE(2);
    this.serializeSize = bytes.length;
  }

  serialize(): Buffer {
    return this.bytes;
  }
}

/** A browser's question whether this address leads to its connection. */
export interface ConnectionCheck {
  /** Names the connection. */
  readonly ufrag: string;
  /** The browser has chosen this way for its media. */
  readonly isChosen: boolean;
  /** Undefined when the browser doesn't know the password. */
  answer(password: string, from: { address: string; port: number }): Buffer | undefined;
}

/** Anything but a well-formed check gives undefined. */
export function readConnectionCheck(datagram: Buffer): ConnectionCheck | undefined {
  const question = parseMessage(datagram);
  if (question?.messageMethod !== methods.BINDING || question.messageClass !== classes.REQUEST) {
    return undefined;
  }
  const username: unknown = question.getAttributeValue("USERNAME");
  return {
    ufrag: String(username).split(":", 1)[0],
    isChosen: question.attributesKeys.includes("USE-CANDIDATE"),
    answer(password, { address, port }) {
      const key = Buffer.from(password);
      if (!parseMessage(datagram, key)) return undefined;
      return new Message(methods.BINDING, classes.RESPONSE, question.transactionId)
        .setAttribute("XOR-MAPPED-ADDRESS", [address, port])
        .addMessageIntegrity(key)
        .addFingerprint().bytes;
    },
  };
}
