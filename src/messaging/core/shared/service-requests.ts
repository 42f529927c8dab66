import {
  type AnswerBody,
  type CommandName,
  type CommandRequest,
  COMMUNITY_SERVICE,
} from "../../protocol/index.ts";
import { ChatCore } from "../client-hub.ts";
import { TYPES } from "../constants/public-types.ts";
import { generateProtocolData, getRequestId } from "../packets/packet-builder.ts";
import { isCommunity, isTopic } from "./conversation-ids.ts";

/**
 * For what people press once and trust to be done, and what would be there twice if they pressed again. The service
 * remembers for a little longer what it has answered.
 */
export const LONG_BREAK_MS = 90_000;

interface GroupFields {
  readonly Type?: string;
  readonly GroupId?: string;
  readonly GroupIdList?: readonly string[];
}

/**
 * Sends a request and resolves with the answer's body; rejects with a `FailedRequest`. Requests about
 * communities go to a service of their own.
 */
export function buildAndSendPacket<Name extends CommandName>({
  servcmd,
  data,
  ...options
}: {
  readonly servcmd: Name;
  readonly data: CommandRequest<Name>;
  readonly timeout?: number;
  readonly canResend?: boolean;
}): Promise<AnswerBody<Name>> {
  const packet = generateProtocolData(addressRequest(servcmd, data));
  const requestId = getRequestId(packet.head);
  return ChatCore.channel.sendPacket(packet, { ...options, requestId }) as Promise<
    AnswerBody<Name>
  >;
}

function addressRequest(servcmd: string, data: object): { servcmd: string; data: object } {
  const { Type: type, GroupId: groupID, GroupIdList: groupIDs } = data as GroupFields;
  if (isTopic(groupID)) {
    const [communityID] = String(groupID).split(TYPES.GROUP_ID_PREFIX.TOPIC);
    return {
      servcmd: toCommunityCommand(servcmd),
      data: { ...data, GroupId: communityID, TopicId: groupID },
    };
  }
  return isCommunity({ type, groupID: groupID || groupIDs?.[0] })
    ? { servcmd: toCommunityCommand(servcmd), data }
    : { servcmd, data };
}

/** What one can search through in a community is the same as elsewhere. */
function toCommunityCommand(servcmd: string): string {
  return servcmd.includes("openim") || servcmd.endsWith("_search.query")
    ? servcmd
    : `${COMMUNITY_SERVICE}.${servcmd.split(".")[1]}`;
}
