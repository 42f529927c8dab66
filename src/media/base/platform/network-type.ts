/*
 * Names the network the page is on, from the browser's connection object where that states a type,
 * and otherwise from the type last handed to `setNetworkTypeFromWebRTC`. Both sources pass through
 * `toNetworkType`, so callers get nothing but keys of `NETWORK_TYPE`.
 */
import { loggerManager } from "../reports/logger.ts";

export const NETWORK_TYPE = {
  unknown: 0,
  wifi: 1,
  "4g": 2,
  "3g": 3,
  "2g": 4,
  wired: 5,
  "5g": 6,
} as const;

type NetworkType = keyof typeof NETWORK_TYPE;

interface Connection extends EventTarget {
  type?: string;
  effectiveType?: string;
}

/** What the media connection found out, for browsers that say nothing of the network. */
let fallbackType: NetworkType = "unknown";
let isWatching = false;

export function getNetworkType(): NetworkType {
  const connection = getConnection();
  if (connection && !isWatching) {
    // Set before the listener is added, so that further calls, among them those from the listener
    // itself, add no second one.
    isWatching = true;
    connection.addEventListener("typechange", () =>
      loggerManager.warn("netType changed", getNetworkType()),
    );
  }
  return connection?.type ? toNetworkType(connection.type, connection.effectiveType) : fallbackType;
}

/** Phones change from one network to the next without ever being offline. Answers what ends the listening. */
export function listenForNewNetwork(handleNews: () => void): () => void {
  const connection = getConnection();
  const handleType = () => {
    // A change to "none" means that the network went away, so there is nothing new to use yet.
    if (connection?.type !== "none") handleNews();
  };
  globalThis.addEventListener?.("online", handleNews);
  connection?.addEventListener("typechange", handleType);
  return () => {
    globalThis.removeEventListener?.("online", handleNews);
    connection?.removeEventListener("typechange", handleType);
  };
}

export function getNumNetworkType(): number {
  return NETWORK_TYPE[getNetworkType()];
}

export function setNetworkTypeFromWebRTC(type: string): void {
  fallbackType = toNetworkType(type);
}

function getConnection(): Connection | undefined {
  return (globalThis.navigator as { connection?: Connection } | undefined)?.connection;
}

function toNetworkType(type: string, effectiveType?: string): NetworkType {
  if (type === "ethernet") return "wired";
  if (type === "cellular" || type === "wimax") {
    // "slow-2g" has no key of its own and counts as "2g". A missing effective type ends as
    // "unknown".
    return effectiveType === "slow-2g" ? "2g" : findKnownType(effectiveType);
  }
  return findKnownType(type);
}

function findKnownType(type: string | undefined): NetworkType {
  // `Object.hasOwn` keeps inherited names such as "toString" from passing as types.
  return type !== undefined && Object.hasOwn(NETWORK_TYPE, type)
    ? (type as NetworkType)
    : "unknown";
}
