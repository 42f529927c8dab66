import {
  REQUEST_HEAD_CONSTANTS,
  type CommandName,
  type CommandRequest,
} from "../../protocol/index.ts";
import { ChatCore } from "../client-hub.ts";
import { VERSION } from "../constants/internal-constants.ts";
import type { ProtocolData } from "./packet.ts";
import { platform } from "../utils/platform.ts";
import { randomInt } from "../utils/random.ts";
import { calcBodyCRC } from "./body-checksum.ts";
import { filterProtocolDataInvalidFields } from "./body-cleaning.ts";

const LAST_SEQUENCE = 0x8fffffff;
const REPORTING_CLIENT_TYPE = 30;

const { ver, websdkappid, websdkversion, sdkability, sdkability_ext, tjgID } =
  REQUEST_HEAD_CONSTANTS;

let sequence = randomInt();

/** Commands that the protocol knows have their fields checked; plug-ins may bring further ones. */
interface PacketContent<Name extends string> {
  readonly servcmd: Name;
  readonly data: Name extends CommandName ? CommandRequest<Name> : unknown;
}

/** Makes the packet of a request. Who sends it stands in the head: the signature, or the session key once there is one. */
export function generateProtocolData<Name extends string>(
  content: PacketContent<Name>,
): ProtocolData {
  const { a2Key, tinyID, userId, userSig } = readLogin();
  const sender = a2Key ? { a2: a2Key, tinyid: tinyID } : { identifier: userId, usersig: userSig };
  return buildPacket(content, { ...sender, tjgID });
}

/** Reports go out under nobody's name. */
export function generateSSOLogProtocolData<Name extends string>(
  content: PacketContent<Name>,
): ProtocolData {
  return buildPacket(content, { contenttype: "", identifier: "", usersig: "" });
}

/** Signatures for uploads are asked for with the user's own signature, even while there is a session key. */
export function generateBvsSpecifiedData<Name extends string>(
  content: PacketContent<Name>,
): ProtocolData {
  const { userId, userSig } = readLogin();
  return buildPacket(content, { identifier: userId, usersig: userSig });
}

/** The number of the next packet, of whatever kind. */
export function generateSequence(): number {
  sequence = sequence < LAST_SEQUENCE ? sequence + 1 : randomInt();
  return sequence;
}

/** The name under which a request waits for its answer: pass it to `sendPacket` as `requestId`. */
export function getRequestId({ seq, servcmd }: ProtocolData["head"]): string {
  return `${seq}${servcmd}`;
}

/** What every report record begins with. */
export function getCommonHead() {
  const { sdkAppId, instanceId } = readInstance();
  const { tinyID, userId } = readLogin();
  return {
    sdk_type: REPORTING_CLIENT_TYPE,
    sdk_app_id: sdkAppId,
    sdk_version: VERSION,
    tiny_id: Number(tinyID),
    user_id: userId || ChatCore.store.get("webPush")?.userId,
    platform,
    instance_id: instanceId,
    trace_id: Date.now(),
  };
}

interface Sender {
  readonly contenttype?: string;
  readonly a2?: string;
  readonly tinyid?: string;
  readonly identifier?: string;
  readonly usersig?: string;
  readonly tjgID?: string;
}

function buildPacket<Name extends string>(
  { servcmd, data }: PacketContent<Name>,
  { contenttype = "json", a2, tinyid, identifier, usersig, tjgID: tag }: Sender,
): ProtocolData {
  const { sdkAppId, applicationID } = readInstance();
  const body = filterProtocolDataInvalidFields(data);
  return {
    head: {
      servcmd,
      ver,
      platform,
      websdkappid,
      websdkversion,
      a2,
      tinyid,
      status_instid: readLogin().statusInstanceId || 0,
      sdkappid: sdkAppId,
      contenttype,
      reqtime: Math.floor(Date.now() / 1000),
      identifier,
      usersig,
      sdkability,
      sdkability_ext,
      cappid: applicationID || 0,
      tjgID: tag,
      seq: generateSequence(),
      cs: calcBodyCRC(servcmd, body),
    },
    body,
  };
}

function readInstance() {
  return ChatCore.store.get("instance") ?? {};
}

function readLogin() {
  return ChatCore.store.get("login") ?? {};
}
