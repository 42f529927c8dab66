import { parse, write } from "sdp-transform";

import { loggerManager } from "../reports/logger.ts";
import { delay } from "../waiting.ts";
import { userAgentDataText } from "./user-agent-data.ts";

export interface LoopbackResult {
  encode: boolean;
  decode: boolean;
}

const TIME_LIMIT_MS = 2000;
const LOOK_INTERVAL_MS = 100;
const DRAW_INTERVAL_MS = 66;
const SIZE = { width: 640, height: 480 };

let result: Promise<LoopbackResult> | undefined;

/** Sends a picture from this page to itself: some devices offer H.264 and then send nothing. Tried once. */
export function detectH264Supported(): Promise<LoopbackResult> {
  result ??= new H264Loopback().run();
  return result;
}

class H264Loopback {
  private readonly found: LoopbackResult = { encode: false, decode: false };
  private readonly cleanups: (() => void)[] = [];
  private isOver = false;

  async run(): Promise<LoopbackResult> {
    try {
      await Promise.race([this.sendToItself(), delay(TIME_LIMIT_MS)]);
    } catch (error) {
      // Nothing is known then, and the browser is taken at its word.
      loggerManager.warn("detectH264Supported failed", error);
      return { encode: true, decode: true };
    } finally {
      this.isOver = true;
      for (const cleanUp of this.cleanups) cleanUp();
    }

    const { encode, decode } = this.found;
    if (!encode || !decode) {
      loggerManager.warn(
        `detectH264Supported encode: ${encode} decode: ${decode} ${userAgentDataText}`,
      );
    }
    // Without anything sent, nothing could arrive.
    return { encode, decode: decode || !encode };
  }

  private async sendToItself(): Promise<void> {
    const sender = this.createConnection();
    const receiver = this.createConnection();
    sender.onicecandidate = ({ candidate }) =>
      void receiver.addIceCandidate(candidate ?? undefined);
    receiver.onicecandidate = ({ candidate }) =>
      void sender.addIceCandidate(candidate ?? undefined);
    const stream = this.captureDrawing();
    sender.addTrack(stream.getVideoTracks()[0], stream);

    const offer = await sender.createOffer();
    await sender.setLocalDescription(offer);
    await receiver.setRemoteDescription(offer);
    const { type, sdp = "" } = await receiver.createAnswer();
    const answer = { type, sdp: keepH264(sdp) };
    await receiver.setLocalDescription(answer);
    await sender.setRemoteDescription(answer);
    await this.watch(sender, receiver);
  }

  private async watch(sender: RTCPeerConnection, receiver: RTCPeerConnection): Promise<void> {
    const { found } = this;
    while (!this.isOver && !(found.encode && found.decode)) {
      await delay(LOOK_INTERVAL_MS);
      found.encode ||= await hasCounted(sender, "outbound-rtp", "bytesSent");
      found.decode ||= await hasCounted(receiver, "inbound-rtp", "bytesReceived");
    }
  }

  private createConnection(): RTCPeerConnection {
    const connection = new RTCPeerConnection();
    this.cleanups.push(() => connection.close());
    return connection;
  }

  private captureDrawing(): MediaStream {
    const canvas = Object.assign(document.createElement("canvas"), SIZE);
    const context = canvas.getContext("2d")!;
    const timer = setInterval(() => {
      context.fillText("test", Math.random() * SIZE.width, Math.random() * SIZE.height);
    }, DRAW_INTERVAL_MS);
    const stream = canvas.captureStream();
    this.cleanups.push(
      () => clearInterval(timer),
      () => stream.getTracks().forEach((track) => track.stop()),
    );
    return stream;
  }
}

/** Leaves the first H.264 entry of the description and what belongs to it. */
function keepH264(sdp: string): string {
  const description = parse(sdp);
  const [video] = description.media;
  const codec = video.rtp.find((entry) => entry.codec === "H264");
  if (!codec) throw new Error("The answer names no H.264.");

  const isKept = (entry: { payload: number | string }) => Number(entry.payload) === codec.payload;
  video.rtp = [codec];
  video.fmtp = video.fmtp.filter(isKept);
  video.rtcpFb = video.rtcpFb?.filter(isKept);
  video.payloads = String(codec.payload);
  return write(description);
}

async function hasCounted(
  connection: RTCPeerConnection,
  type: "outbound-rtp" | "inbound-rtp",
  counter: "bytesSent" | "bytesReceived",
): Promise<boolean> {
  const reports = [...(await connection.getStats()).values()] as Record<string, unknown>[];
  return reports.some(
    (report) => report.type === type && report.kind === "video" && Number(report[counter]) > 0,
  );
}
