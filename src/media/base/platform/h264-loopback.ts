import { parse, write } from "sdp-transform";

import { loggerManager } from "../reports/logger.ts";
import { delay } from "../waiting.ts";
import { getPictureReports, PageLoopback } from "./page-loopback.ts";
import { userAgentDataText } from "./user-agent-data.ts";

export interface LoopbackResult {
  encode: boolean;
  decode: boolean;
}

const TIME_LIMIT_MS = 2000;
const LOOK_INTERVAL_MS = 100;

let result: Promise<LoopbackResult> | undefined;

/** Sends a picture from this page to itself: some devices offer H.264 and then send nothing. Tried once. */
export function detectH264Supported(): Promise<LoopbackResult> {
  result ??= tryH264();
  return result;
}

async function tryH264(): Promise<LoopbackResult> {
  const found: LoopbackResult = { encode: false, decode: false };
  let loopback: PageLoopback | undefined;
  try {
    loopback = new PageLoopback();
    await Promise.race([sendH264(loopback, found), delay(TIME_LIMIT_MS)]);
  } catch (error) {
    // Nothing is known then, and the browser is taken at its word.
    loggerManager.warn("detectH264Supported failed", error);
    return { encode: true, decode: true };
  } finally {
    loopback?.close();
  }

  const { encode, decode } = found;
  if (!encode || !decode) {
    loggerManager.warn(
      `detectH264Supported encode: ${encode} decode: ${decode} ${userAgentDataText}`,
    );
  }
  // Without anything sent, nothing could arrive.
  return { encode, decode: decode || !encode };
}

/** Writes down what comes through until both ways are proven, or the loopback is closed. */
async function sendH264(loopback: PageLoopback, found: LoopbackResult): Promise<void> {
  const { sender, receiver, stream, track } = loopback;
  sender.addTrack(track, stream);
  await loopback.connect(keepH264);
  while (sender.signalingState !== "closed" && !(found.encode && found.decode)) {
    await delay(LOOK_INTERVAL_MS);
    const [sent, received] = await Promise.all([
      getPictureReports(sender, "outbound-rtp"),
      getPictureReports(receiver, "inbound-rtp"),
    ]);
    found.encode ||= sent.some(({ bytesSent }) => Number(bytesSent) > 0);
    found.decode ||= received.some(({ bytesReceived }) => Number(bytesReceived) > 0);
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
