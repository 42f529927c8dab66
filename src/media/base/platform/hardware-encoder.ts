import { delay } from "../waiting.ts";
import { getPictureReports, PageLoopback } from "./page-loopback.ts";

const TIME_LIMIT_MS = 30_000;
const LOOK_INTERVAL_MS = 500;
const MAX_BITRATE = 500_000;
/** What browsers call an encoder that isn't their own. */
const HARDWARE_ENCODER = "ExternalEncoder";

/** Whether the device has an H.264 encoder that the browser uses. Fails where the browser doesn't tell. */
export async function isHardwareEncoderUsed(): Promise<boolean> {
  const codecs = RTCRtpSender.getCapabilities("video")?.codecs ?? [];
  const h264 = codecs.find(({ mimeType }) => mimeType === "video/H264");
  if (!h264) throw new Error("This browser sends no H.264.");

  const loopback = new PageLoopback();
  try {
    const { sender, stream, track } = loopback;
    const transceiver = sender.addTransceiver(track, {
      direction: "sendonly",
      streams: [stream],
      sendEncodings: [{ maxBitrate: MAX_BITRATE }],
    });
    transceiver.setCodecPreferences([h264]);
    await loopback.connect();
    return await findHardwareEncoder(sender);
  } finally {
    loopback.close();
  }
}

/** Browsers begin with an encoder of their own, and take the device's a moment later. */
async function findHardwareEncoder(sender: RTCPeerConnection): Promise<boolean> {
  const deadline = performance.now() + TIME_LIMIT_MS;
  while (performance.now() < deadline) {
    await delay(LOOK_INTERVAL_MS);
    const reports = await getPictureReports(sender, "outbound-rtp");
    for (const { encoderImplementation } of reports) {
      if (encoderImplementation === HARDWARE_ENCODER) return true;
      if (!encoderImplementation)
        throw new Error("your browser does not support to detect HW acceleration enabled.");
    }
  }
  return false;
}
