import type { IncomingMessage } from "node:http";
import { expect, it } from "vitest";
import { toWebRequest } from "./web-request.ts";

it.each([
  ["127.0.0.1", undefined, "127.0.0.1", true],
  ["127.0.0.1", "1.1.1.1", "1.1.1.1", false],
  // What the client itself has said stands in front.
  ["::1", "127.0.0.1, 2001:db8::1", "2001:db8::1", false],
  ["127.0.0.1", "127.0.0.1", "127.0.0.1", false],
  ["127.0.0.1", "nobody", "127.0.0.1", false],
  ["1.1.1.1", "127.0.0.1", "1.1.1.1", false],
])(
  "knows who asks from %s when a proxy names %s",
  (remoteAddress, forwardedFor, address, isFromThisMachine) => {
    // A bare object is enough, since a missing url and method have defaults.
    const message = { socket: { remoteAddress }, headers: { "x-forwarded-for": forwardedFor } };
    const request = toWebRequest(message as unknown as IncomingMessage);
    expect(request).toMatchObject({ address, isFromThisMachine });
  },
);
