import { isSelectedCandidatePair } from "../../base/candidate-pairs.ts";
import { setNetworkTypeFromWebRTC } from "../../base/platform/network-type.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";

/** Browsers tell more of a candidate than the standard's type holds. */
interface CandidateStats {
  candidateType: string;
  protocol: string;
  ip?: string;
  address?: string;
  port: number;
  /** Chromium alone tells it. */
  networkType?: string;
  relayProtocol?: string;
  url?: string;
}

/** Says between which addresses the media travel. Reports then name the network, which browsers at desktops tell nowhere else. */
export async function logSelectedCandidate(
  connection: RTCPeerConnection,
  log: ScopedLogger,
): Promise<void> {
  const stats = await connection.getStats();
  const pair = [...stats.values()].find(isSelectedCandidatePair) as
    | RTCIceCandidatePairStats
    | undefined;
  if (!pair) return;

  const local = stats.get(pair.localCandidateId) as CandidateStats | undefined;
  const remote = stats.get(pair.remoteCandidateId) as CandidateStats | undefined;
  if (local) {
    if (local.networkType) setNetworkTypeFromWebRTC(local.networkType);
    const relay = local.relayProtocol
      ? `relayProtocol:${local.relayProtocol} url: ${local.url}`
      : "";
    log.info(`local candidate: ${describe(local)} ${local.networkType ?? ""} ${relay}`);
  }
  if (remote) log.info(`remote candidate: ${describe(remote)}`);
}

function describe({ candidateType, protocol, ip, address, port }: CandidateStats): string {
  return `${candidateType} ${protocol}:${ip || address}:${port}`;
}
