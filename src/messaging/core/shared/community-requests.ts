/*
 * Builds a packet from a command and its data and sends it over the channel. Before that, the
 * group IDs in the data decide the address: requests about communities and topics get the
 * community service's name, others pass unchanged.
 */
import { COMMUNITY_SERVICE } from "../../protocol/index.ts";
import { ChatCore } from "../client-hub.ts";
import { TYPES } from "../constants/public-types.ts";
import type { BuildAndSendPacket } from "../core-services.ts";
import { generateProtocolData, getRequestId } from "../packets/packet-builder.ts";
import { isCommunity, isTopic } from "./conversation-ids.ts";

interface GroupFields {
  readonly Type?: string;
  readonly GroupId?: string;
  readonly GroupIdList?: readonly string[];
}

/** Sends a request and resolves with the answer's body. Requests about communities go to a service of their own. */
export const buildAndSendPacket = (({ servcmd, data, timeout }) => {
  const packet = generateProtocolData(addressRequest(servcmd, data));
  return ChatCore.channel.sendPacket(packet, { requestId: getRequestId(packet.head), timeout });
}) as BuildAndSendPacket;

function addressRequest(servcmd: string, data: object): { servcmd: string; data: object } {
  const { Type: type, GroupId: groupID, GroupIdList: groupIDs } = data as GroupFields;
  if (isTopic(groupID)) {
    // The part before the topic prefix is the community's ID; the service gets both that and the
    // whole topic ID.
    const [communityID] = String(groupID).split(TYPES.GROUP_ID_PREFIX.TOPIC);
    return {
      servcmd: toCommunityCommand(servcmd),
      data: { ...data, GroupId: communityID, TopicId: groupID },
    };
  }
  // Of a list of groups, the first ID decides for the whole request.
  return isCommunity({ type, groupID: groupID || groupIDs?.[0] })
    ? { servcmd: toCommunityCommand(servcmd), data }
    : { servcmd, data };
}

function toCommunityCommand(servcmd: string): string {
  // Keeps the command's second part: "a.b" becomes the community service's name followed by ".b".
  // Commands with "openim" stay as they are.
  return servcmd.includes("openim") ? servcmd : `${COMMUNITY_SERVICE}.${servcmd.split(".")[1]}`;
}
