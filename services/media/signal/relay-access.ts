import { createHmac } from "node:crypto";

const LIFETIME_SECONDS = 24 * 60 * 60;

export interface RelaySettings {
  /** Such as "turn:chat.example:3478?transport=tcp". */
  readonly addresses: readonly string[];
  /** Known to the relay and to the service alone. */
  readonly secret: string;
}

/**
 * Lets somebody use the relay for a day. The relay needs no list of people: from the secret it reckons the same password
 * for the name, which says until when it holds.
 */
export function grantRelayAccess(
  { addresses, secret }: RelaySettings,
  tinyId: string,
): RTCIceServer {
  const end = Math.floor(Date.now() / 1000) + LIFETIME_SECONDS;
  const username = `${end}:${tinyId}`;
  const credential = createHmac("sha1", secret).update(username).digest("base64");
  return { urls: [...addresses], username, credential };
}
