/** A relay server as callers name it. */
export interface TurnServerOptions {
  url: string;
  username?: string;
  credential?: string;
  credentialType?: "password";
}

/** The browser's form of it; an address without a scheme is a relay's. */
export function getTurnServer({ url, username, credential }: TurnServerOptions): RTCIceServer {
  const urls = /^(stun|turns?):/.test(url) ? url : `turn:${url}`;
  return { urls, username, credential };
}
