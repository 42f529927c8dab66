import {
  REQUEST_HEAD_CONSTANTS,
  type CommandName,
  type CommandRequest,
} from "../../protocol/index.ts";
import { ChatCore } from "../client-hub.ts";
import { VERSION } from "../constants/internal-constants.ts";
import type { ProtocolData } from "../core-services.ts";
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
export interface PacketContent<Name extends string> {
  readonly servcmd: Name;
  readonly data: Name extends CommandName ? CommandRequest<Name> : unknown;
}

/** Makes the packet of a request. Who sends it stands in the head: the signature, or the session key once there is one. */
export function generateProtocolData<Name extends string>({
  servcmd,
  data,
}: PacketContent<Name>): ProtocolData {
  const { instance, login } = readIdentity();
  const body = filterProtocolDataInvalidFields(data);
  const hasSession = Boolean(login.a2Key);
  return {
    head: {
      servcmd,
      ver,
      platform,
      websdkappid,
      websdkversion,
      a2: login.a2Key || undefined,
      tinyid: login.tinyID || undefined,
      status_instid: login.statusInstanceId || 0,
      sdkappid: instance.sdkAppId,
      contenttype: "json",
      reqtime: getLocalSeconds(),
      identifier: hasSession ? undefined : login.userId,
      usersig: hasSession ? undefined : login.userSig,
      sdkability,
      sdkability_ext,
      cappid: instance.applicationID || 0,
      tjgID,
      seq: generateSequence(),
      cs: calcBodyCRC(servcmd, body),
    },
    body,
  };
}

/** Reports go out under nobody's name. */
export function generateSSOLogProtocolData<Name extends string>(
  content: PacketContent<Name>,
): ProtocolData {
  return buildSessionlessPacket(content, { contenttype: "", identifier: "", usersig: "" });
}

/** Signatures for uploads are asked for with the user's own signature, even while there is a session key. */
export function generateBvsSpecifiedData<Name extends string>(
  content: PacketContent<Name>,
): ProtocolData {
  const { userId, userSig } = readIdentity().login;
  return buildSessionlessPacket(content, {
    contenttype: "json",
    identifier: userId,
    usersig: userSig,
  });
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
  const { instance, login } = readIdentity();
  return {
    sdk_type: REPORTING_CLIENT_TYPE,
    sdk_app_id: instance.sdkAppId,
    sdk_version: VERSION,
    tiny_id: Number(login.tinyID),
    user_id: login.userId || ChatCore.store.get("webPush")?.userId,
    platform,
    instance_id: instance.instanceId,
    trace_id: Date.now(),
  };
}

function buildSessionlessPacket<Name extends string>(
  { servcmd, data }: PacketContent<Name>,
  {
    contenttype,
    identifier,
    usersig,
  }: { contenttype: string; identifier?: string; usersig?: string },
): ProtocolData {
  const { instance, login } = readIdentity();
  const body = filterProtocolDataInvalidFields(data);
  return {
    head: {
      servcmd,
      ver,
      platform,
      websdkappid,
      websdkversion,
      sdkappid: instance.sdkAppId,
      contenttype,
      reqtime: getLocalSeconds(),
      identifier,
      usersig,
      status_instid: login.statusInstanceId || 0,
      sdkability,
      sdkability_ext,
      cappid: instance.applicationID || 0,
      seq: generateSequence(),
      cs: calcBodyCRC(servcmd, body),
    },
    body,
  };
}

function readIdentity() {
  return {
    instance: ChatCore.store.get("instance") ?? {},
    login: ChatCore.store.get("login") ?? {},
  };
}

function getLocalSeconds(): number {
  return Math.floor(Date.now() / 1000);
}
