const DRAW_INTERVAL_MS = 66;
const SIZE = { width: 640, height: 480 };

/** Sends a drawing from this page to itself: so one sees what the browser really encodes and decodes. */
export class PageLoopback {
  readonly sender = new RTCPeerConnection();
  readonly receiver = new RTCPeerConnection();
  readonly stream: MediaStream;
  private readonly drawing: ReturnType<typeof setInterval>;

  constructor() {
    const canvas = Object.assign(document.createElement("canvas"), SIZE);
    const context = canvas.getContext("2d")!;
    this.stream = canvas.captureStream();
    this.drawing = setInterval(() => {
      context.fillText("test", Math.random() * SIZE.width, Math.random() * SIZE.height);
    }, DRAW_INTERVAL_MS);
  }

  get track(): MediaStreamTrack {
    return this.stream.getVideoTracks()[0];
  }

  /** Sends what was added to the sender. The answer may be changed on its way. */
  async connect(changeAnswer: (sdp: string) => string = (sdp) => sdp): Promise<void> {
    const { sender, receiver } = this;
    sender.onicecandidate = ({ candidate }) =>
      void receiver.addIceCandidate(candidate ?? undefined);
    receiver.onicecandidate = ({ candidate }) =>
      void sender.addIceCandidate(candidate ?? undefined);
    const offer = await sender.createOffer();
    await sender.setLocalDescription(offer);
    await receiver.setRemoteDescription(offer);
    const { type, sdp = "" } = await receiver.createAnswer();
    const answer = { type, sdp: changeAnswer(sdp) };
    await receiver.setLocalDescription(answer);
    await sender.setRemoteDescription(answer);
  }

  close(): void {
    clearInterval(this.drawing);
    for (const track of this.stream.getTracks()) track.stop();
    this.sender.close();
    this.receiver.close();
  }
}

type Direction = "outbound-rtp" | "inbound-rtp";

/** What the browser counts of the pictures that one end sends or receives. */
export async function getPictureReports(
  connection: RTCPeerConnection,
  direction: Direction,
): Promise<Record<string, unknown>[]> {
  const reports = [...(await connection.getStats()).values()] as Record<string, unknown>[];
  return reports.filter(({ type, kind }) => type === direction && kind === "video");
}
