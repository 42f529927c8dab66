import { expect, test } from "vitest";

import { setReportKey } from "../settings.ts";
import { decipher, encipher } from "./block-cipher.ts";
import {
  buildSSOPackage,
  describeReport,
  packSSOPacket,
  parseSSOResponse,
  REPORT_TYPE,
} from "./report-envelope.ts";
import { encodeReportMessage } from "./report-message.ts";

const KEY = Uint8Array.from({ length: 16 }, (_, index) => index * 16 + 3);

const MESSAGE =
  "0800100018002000 2a18 0a0a080012001a0022002a00 1206080012001800 1a020800 3208 08d20f 1203616263";

const readUint32 = (bytes: Uint8Array, offset: number) =>
  new DataView(bytes.buffer, bytes.byteOffset).getUint32(offset);

test("a report is packed as the service reads it", () => {
  const message = encodeReportMessage(describeReport(REPORT_TYPE.LOG, "abc"));
  expect(Buffer.from(message).toString("hex")).toBe(MESSAGE.replaceAll(" ", ""));

  const packet = packSSOPacket(message, 1_400_000_001, KEY);
  expect([packet.length, readUint32(packet, 0), readUint32(packet, 4)]).toEqual([154, 154, 2000]);
  const body = decipher(packet.subarray(18), KEY);
  expect([readUint32(body, 0), readUint32(body, 8), readUint32(body, 72)]).toEqual([
    72, 1_400_000_001, 48,
  ]);
  expect(Buffer.from(body.subarray(36, 58)).toString()).toBe("RURovozavUvavevEva.C2S");
  expect(body.subarray(76)).toEqual(message);
});

test.each([
  [6, 16],
  [7, 24],
  [120, 136],
])("%i bytes are enciphered to %i, each time others", (length, enciphered) => {
  const data = Uint8Array.from({ length }, (_, index) => index);
  const [first, second] = [encipher(data, KEY), encipher(data, KEY)];
  expect([first.length, decipher(first, KEY), decipher(second, KEY)]).toEqual([
    enciphered,
    data,
    data,
  ]);
  expect(first).not.toEqual(second);
});

test("without a key reports stay plain, and broken answers are none", () => {
  expect(buildSSOPackage({ log: "a" }, REPORT_TYPE.LOG, 1)).toBe('{"log":"a"}');
  setReportKey(KEY);
  expect(buildSSOPackage({ log: "a" }, REPORT_TYPE.LOG, 1)).toBeInstanceOf(Uint8Array);
  expect(parseSSOResponse(Uint8Array.of(0, 0, 0, 9))).toBeUndefined();

  const text = Buffer.from("ok");
  const sized = (bytes: Uint8Array) => [0, 0, 0, bytes.length + 4, ...bytes];
  const empty = sized(new Uint8Array());
  const body = [...Array(12).fill(0), ...empty, ...empty, ...empty, 0, 0, 0, 0, ...sized(text)];
  const enciphered = encipher(Uint8Array.from(body), KEY);
  const answer = [...Array(8).fill(0), 2, 30, ...empty, ...enciphered];
  expect(parseSSOResponse(Uint8Array.from(answer))).toBe("ok");
});
