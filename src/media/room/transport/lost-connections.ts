import { delay } from "../../base/waiting.ts";

/** Whoever sends hears from the service many times a second how it arrives. */
const LONGEST_SILENCE_MS = 1500;

export function isLost(connection: RTCPeerConnection | undefined): boolean {
  return connection?.connectionState === "closed" || connection?.connectionState === "disconnected";
}

/** Browsers take some 6 s to notice that a connection's network is gone. Until then nothing arrives, and that is all. */
export async function isSilent(connection: RTCPeerConnection | undefined): Promise<boolean> {
  if (connection?.connectionState !== "connected") return false;

  const bytesBefore = await countReceivedBytes(connection);
  await delay(LONGEST_SILENCE_MS);
  return (await countReceivedBytes(connection)) === bytesBefore;
}

async function countReceivedBytes(connection: RTCPeerConnection): Promise<number> {
  let bytes = 0;
  for (const report of (await connection.getStats()).values()) {
    if (report.type === "candidate-pair") bytes += report.bytesReceived ?? 0;
  }
  return bytes;
}
