import { reportKey } from "../settings.ts";
import { decipher, encipher } from "./block-cipher.ts";
import { ByteReader, ByteWriter } from "./byte-streams.ts";
import { encodeReportMessage } from "./report-message.ts";

export const REPORT_TYPE = { END_REPORT: 2001, LOG: 2002, KEY_METRIC_REPORT: 2003 } as const;

const SERVICE_COMMAND = "RURovozavUvavevEva.C2S";
const VERSION = 2000;
const ENCIPHERED = 2;
const NO_USER = 30;
const APP_ID_BLOCK_BYTES = 16;
const SEQUENCE_NUMBERS = 2 ** 31;

let nextSequenceNumber = 0;

/** The report in the binary form that some report services want; as JSON when it can't be enciphered. */
export function buildSSOPackage(
  data: object,
  type: number,
  sdkAppId: number,
): Uint8Array<ArrayBuffer> | string {
  if (!reportKey) return JSON.stringify(data);

  try {
    const random = Math.floor(Math.random() * 2 ** 31);
    const text = JSON.stringify({ data, random, sdkAppId });
    return packSSOPacket(encodeReportMessage(describeReport(type, text)), sdkAppId, reportKey);
  } catch {
    return JSON.stringify(data);
  }
}

/** What the service answers to an envelope; nothing when it can't be read. */
export function parseSSOResponse(answer: Uint8Array): string | undefined {
  try {
    const header = new ByteReader(answer);
    header.skip(8);
    const encryption = header.readUint8();
    header.skip(1);
    header.readSized();
    const rest = header.readRest();
    const body = new ByteReader(encryption === ENCIPHERED ? decipher(rest, reportKey!) : rest);
    body.skip(12);
    // In turn: the text of the result, the command and the cookie.
    for (let field = 0; field < 3; field++) body.readSized();
    body.skip(4);
    return new TextDecoder().decode(body.readSized());
  } catch {
    return undefined;
  }
}

/** Whoever reads it goes by the places of the fields, so that the empty ones are there too. */
export function describeReport(type: number, text: string): object {
  return {
    uint32_sdkappid: 0,
    uint64_from_uin: 0,
    uint32_timestamp: 0,
    uint32_seq: 0,
    msg_common_info: {
      msg_device_info: {
        enum_device_type: 0,
        str_device_brand: "",
        str_device_model: "",
        str_device_board: "",
        str_device_cpu_abi: "",
      },
      msg_system_info: { enum_os_type: 0, str_os_version: "", msg_network_info: 0 },
      msg_network_info: { enum_network_type: 0 },
    },
    msg_report_content: { uint32_type: type, bytes_report_data: text },
  };
}

export function packSSOPacket(
  content: Uint8Array,
  sdkAppId: number,
  key: Uint8Array,
): Uint8Array<ArrayBuffer> {
  const body = encipher(writeBody(content, sdkAppId), key);
  const header = new ByteWriter();
  header.writeUint32(VERSION);
  header.writeUint8(ENCIPHERED);
  header.writeSized();
  header.writeUint8(NO_USER);
  header.writeSized();

  const packet = new ByteWriter();
  packet.writeSized(header.data, body);
  return packet.data;
}

function writeBody(content: Uint8Array, sdkAppId: number): Uint8Array {
  const head = new ByteWriter();
  head.writeUint32(nextSequenceNumber);
  nextSequenceNumber = (nextSequenceNumber + 1) % SEQUENCE_NUMBERS;
  head.writeUint32(sdkAppId);
  head.writeUint32(sdkAppId);
  head.writeBytes(new Uint8Array(APP_ID_BLOCK_BYTES - 4));
  head.writeSized();
  head.writeSized(new TextEncoder().encode(SERVICE_COMMAND));
  // No cookie, no device number and no key ID.
  for (let field = 0; field < 3; field++) head.writeSized();
  // The client's version has a length of two bytes, and nothing behind it.
  head.writeUint8(0);
  head.writeUint8(2);

  const body = new ByteWriter();
  body.writeSized(head.data);
  body.writeSized(content);
  return body.data;
}
