/*
 * Feeds made-up connection statistics to the candidate log and checks that the network type found
 * there reaches the shared setting.
 */
import { expect, test } from "vitest";

import { getNetworkType } from "../../base/platform/network-type.ts";
import { loggerManager } from "../../base/reports/logger.ts";
import { logSelectedCandidate } from "./selected-candidates.ts";

test("a connection tells reports which network it uses", async () => {
  const pair = { type: "candidate-pair", nominated: true, state: "succeeded" };
  // No entry is called "there", so the remote candidate stays unknown and its log line is left
  // out.
  const stats = new Map<string, object>([
    ["pair", { ...pair, localCandidateId: "here", remoteCandidateId: "there" }],
    ["here", { candidateType: "host", protocol: "udp", port: 9, networkType: "ethernet" }],
  ]);
  const connection = { getStats: async () => stats } as unknown as RTCPeerConnection;

  await logSelectedCandidate(connection, loggerManager.createLogger({ id: "test" }));
  // The browser's "ethernet" comes back under the name "wired".
  expect(getNetworkType()).toBe("wired");
});
