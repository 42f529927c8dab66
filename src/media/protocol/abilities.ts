/** One codec as client or service announces it. */
export interface CodecEntry {
  payload: number;
  /** The name as browsers write it, such as "H264" and "opus". */
  codec: string;
  fmtp: string;
  rate: number;
  /** Payload type of the retransmission codec, 0 without one. */
  rtx: number;
  rtcpfb: CodecFeedback[];
  /** Sound only. */
  channels?: number;
}

export interface CodecFeedback {
  id: string;
  params: string[];
}

export interface HeaderExtension {
  id: number;
  uri: string;
}

export interface AudioAbility {
  codecs: CodecEntry[];
  extensions: HeaderExtension[];
}

export interface VideoAbility {
  /** What the client may send. */
  codecs: CodecEntry[];
  /** What the client gets. */
  decoders: CodecEntry[];
  extensions: HeaderExtension[];
}

export interface IceAbility {
  ufrag: string;
  password: string;
}

export interface DtlsAbility {
  hash: string;
  fingerprint: string;
  setup: string;
}

/** What a client says of itself before it has a connection. It sends no session description. */
export interface ClientAbility {
  ice: IceAbility;
  dtls: DtlsAbility;
  audio: AudioAbility;
  video: VideoAbility;
  useDataChannel: false;
  playoutDelay?: { min: number; max: number };
}

/** What the service chose from the client's own record: the client writes both session descriptions from it. */
export interface ServerAbility {
  ice: IceAbility;
  dtls: DtlsAbility;
  audio: AudioAbility;
  video: VideoAbility;
  candidates: ServerCandidate[];
  useH265: boolean;
  /** Ignored when `useH265` is true. */
  useVp8: boolean;
}

export interface ServerCandidate {
  ip: string;
  port: number;
  priority: number;
  /** Holds the transport, "udp". */
  foundation: string;
  type: string;
}
