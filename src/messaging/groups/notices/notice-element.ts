/*
 * Maps the fields of a group notice, as the service names them, to the payload that the
 * application sees. Most absent values get a plain default, such as 0 for durations or an empty
 * list of invitees, so readers of the payload need few checks.
 */
import { readText } from "#common";

import type { GroupNoticeContent } from "../../payloads.ts";
import { ElementType, type GroupNoticeBody } from "../../protocol/index.ts";
import { type GroupRecordOfNotice, readGroupOfNotice, ServiceElement } from "./service-element.ts";

/**
 * In a pushed entry the group stands beside the body, not in it. `createNoticeMessage` joins the
 * two before parsing, and without that the payload would lack the group's details.
 */
type ReceivedNotice = GroupNoticeBody & { readonly GroupInfo?: GroupRecordOfNotice };

/** Tells one user something about a group. */
export class GroupSystemNoticeElement extends ServiceElement<GroupNoticeContent> {
  /** A notice is a single record, without a content of its own. */
  static parseServerPushElement(body: object): GroupSystemNoticeElement {
    const notice = body as ReceivedNotice;
    return new GroupSystemNoticeElement({
      operationType: notice.ReportType,
      operatorID: readText(notice.Operator_Account),
      groupProfile: { ...readGroupOfNotice(notice.GroupInfo), type: notice.GroupInfo?.GroupType },
      handleMessage: readText(notice.RemarkInfo),
      messageKey: notice.MsgKey ?? "",
      authentication: readText(notice.Authentication),
      messageRemindType: readText(notice.MsgFlag),
      userDefinedField: readText(notice.UserDefinedField),
      duration: notice.BanDuration ?? 0,
      muteTime: notice.MuteTime ?? 0,
      inviteeInfoList: (notice.MsgMemberExtraInfoList ?? []).map(
        ({ UserId, NickName, ImageUrl }) => ({ userID: UserId, nick: NickName, avatar: ImageUrl }),
      ),
      inviteeList: notice.MemberList_Account ?? [],
    });
  }

  get type(): string {
    return ElementType.MSG_GRP_SYS_NOTICE;
  }
}
