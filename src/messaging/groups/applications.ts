/*
 * Collects the open applications for the groups that the user decides about, and sends the
 * decision on one of them. Listing reads two series of pages at the same time, one without a type
 * and one for communities, and drops what is already handled. A decision finds its subject in a
 * notice or in an item of that list, and an invitation goes to the service by another command than
 * a request to join. The local groups are only read, to answer with the group's profile.
 */
import { delay } from "es-toolkit";

import { ERROR_CODE } from "../core/errors/error-codes.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import type { GroupNoticeContent } from "../payloads.ts";
import {
  ErrorCode,
  GroupApplicationType,
  GroupType,
  type GroupApplicationRecord,
} from "../protocol/index.ts";
import type { ChatResponse, FailedRequest, GroupProfile } from "../records.ts";
import type { GroupDataHandler } from "./local-groups.ts";

/** Somebody who asks to join a group, or was invited and waits for a word. */
export interface GroupApplicationItem {
  /**
   * In listed items this is the same number as `addTime`. It goes back to the service as `MsgKey`
   * when a request to join is decided.
   */
  readonly messageKey: number;
  /** Who asks, or who has invited. */
  readonly applicant: string;
  readonly applicantNick: string;
  readonly groupID: string;
  readonly groupName: string;
  readonly authentication: string;
  /** 0 when the applicant asks, 2 when `userID` was invited. */
  readonly applicationType: number;
  readonly userID: string;
  readonly note: string;
  readonly addTime: number;
}

/**
 * Either `application` or `message` has to be there, as they alone say which group and which
 * applicant are meant.
 */
interface Decision {
  readonly handleAction: "Agree" | "Reject";
  /** What the applicant reads. */
  readonly handleMessage?: string;
  readonly application?: GroupApplicationItem;
  /** The notice that has told of the application. It goes before `application`. */
  readonly message?: ChatMessage;
}

const APPLICATIONS_PER_PAGE = 20;
/** The client itself refuses the pages of a long list when they come too quickly. */
const REFUSED_PAGE_PAUSE_MS = 1000;

/** Lists who waits to get into the groups that the user decides about, and lets them in or not. */
export class GroupApplications {
  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
  ) {}

  async getGroupApplicationList(): Promise<
    ChatResponse<{ applicationList: GroupApplicationItem[] }>
  > {
    try {
      // If either series fails, the whole call fails. Unavailable communities are the exception:
      // `fetchApplications` then returns what it has, so the other groups are still listed.
      const records = await Promise.all([
        this.fetchApplications(),
        this.fetchApplications(GroupType.GRP_COMMUNITY),
      ]);
      // Records without a type come first, then those of communities, each in the order of their
      // pages.
      const open = records.flat().filter(({ Handled: isHandled }) => !isHandled);
      return { code: 0, data: { applicationList: open.map(readApplication) } };
    } catch (error) {
      throw toChatError("getGroupApplicationList", error);
    }
  }

  /** The group's own notices tell what comes of it. */
  async handleGroupApplication(
    decision: Decision,
  ): Promise<ChatResponse<{ group: GroupProfile | undefined }>> {
    const { application, handleAction, handleMessage } = decision;
    const { groupID, applicant, authentication, messageKey } = readSubject(decision);
    const answer = {
      GroupId: groupID,
      HandleMsg: handleAction,
      ApprovalMsg: handleMessage,
      Applicant_Account: applicant,
      Authentication: authentication,
    };
    try {
      // Only `application` can tell of an invitation; a decision with just a notice takes the
      // other way. An invitation is identified by the invited user, a request to join by its
      // message key.
      if (application?.applicationType === GroupApplicationType.INVITATION) {
        await this.core.common.buildAndSendPacket({
          servcmd: "group_open_http_svc.handle_invite_join_permission_group",
          data: { ...answer, Invited_Account: application.userID },
        });
      } else {
        await this.core.common.buildAndSendPacket({
          servcmd: "group_open_http_svc.handle_apply_join_group",
          data: { ...answer, MsgKey: messageKey },
        });
      }
    } catch (error) {
      throw toChatError("handleGroupApplication", error);
    }
    // Read from the local groups after the service has accepted the decision. It is `undefined`
    // when the group isn't known locally.
    return { code: 0, data: { group: this.groups.getLocalGroup(groupID) } };
  }

  /**
   * Follows the service's cursor until it is 0 or missing. If the first answer has `NextStartTime`
   * 500, the second request starts at 500; if that answer has none, the records of both pages are
   * returned.
   */
  private async fetchApplications(type?: GroupType): Promise<GroupApplicationRecord[]> {
    // Lives outside the loop, so pages already read survive a refused one.
    const records: GroupApplicationRecord[] = [];
    let startTime = 0;
    while (true) {
      try {
        const { PendencyList: page = [], NextStartTime: next = 0 } =
          await this.core.common.buildAndSendPacket({
            servcmd: "group_open_http_svc.get_pendency",
            data: {
              Type: type,
              StartTime: startTime,
              Limit: APPLICATIONS_PER_PAGE,
              Handle_Account: this.core.common.getCurrentUserID(),
            },
          });
        records.push(...page);
        if (next === 0) return records;
        // Moves on only after the page has been stored. A refused page is therefore asked for
        // again from the same start, and nothing is skipped or taken twice.
        startTime = next;
      } catch (error) {
        const { errorCode } = error as FailedRequest;
        // Ends the listing without an error and keeps the records read so far. It has to come
        // before the next test, which throws everything but a refusal for haste.
        if (errorCode === ErrorCode.COMMUNITIES_UNAVAILABLE) return records;
        if (errorCode !== ERROR_CODE.TOO_MANY_REQUESTS) throw error;
        // After the pause the loop repeats the same request.
        await delay(REFUSED_PAGE_PAUSE_MS);
      }
    }
  }
}

function readSubject({ application, message }: Decision) {
  // The cast checks nothing: the message has to be a group notice whose payload has a
  // `groupProfile`, or reading `groupID` throws. `handleGroupApplication` calls this outside its
  // `try`, so such an error wouldn't pass through `toChatError`.
  if (message) {
    const notice = message.payload as GroupNoticeContent;
    return {
      groupID: notice.groupProfile.groupID ?? "",
      applicant: notice.operatorID,
      authentication: notice.authentication,
      messageKey: notice.messageKey,
    };
  }
  const { groupID = "", applicant = "", authentication = "", messageKey = 0 } = application ?? {};
  return { groupID, applicant, authentication, messageKey };
}

/**
 * `AddTime` serves twice, as the key of the message and as the time. `To_Account` may be missing,
 * and `userID` is then an empty text.
 */
function readApplication(record: GroupApplicationRecord): GroupApplicationItem {
  return {
    messageKey: record.AddTime,
    applicant: record.From_Account,
    applicantNick: record.FromUserNickName,
    groupID: record.GroupId,
    groupName: record.GroupName,
    authentication: record.Authentication,
    applicationType: record.PendencyType,
    userID: record.To_Account ?? "",
    note: record.ApplyInviteMsg,
    addTime: record.AddTime,
  };
}
