/*
 * Holds requests to get into a group, whether somebody applied himself or a member invited him,
 * until a manager agrees or refuses. A request starts in add, which keeps one row for a pair of
 * group and candidate and sends the managers its token. Managers read the rows page by page and
 * send the token back to decide, which removes the row and goes on to accept or refuse.
 * handleJoined and withdrawAll remove rows that no longer need a decision.
 */
import { randomBytes } from "node:crypto";
import {
  ErrorCode,
  GroupApplicationType,
  GroupNoticeType,
  GroupRole,
  GroupType,
  type GroupApplicationRecord,
  type GroupApplicationsAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Positions } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isId,
  isOneOf,
  isOptional,
  isShortText,
  isText,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import type { Blacklist } from "../friends/blacklist.ts";
import type { Profiles } from "../users/profiles.ts";
import type { GroupNews } from "./group-news.ts";
import { demand, isManager } from "./group-rights.ts";
import type { Group, Groups } from "./groups.ts";
import type { Membership } from "./membership.ts";

const PAGE_SIZE = 20;
const TOKEN_BYTES = 16;

/** Somebody who wants to become a member, or whom a member has invited. */
interface Application {
  readonly groupId: string;
  /**
   * Rises within a group and serves three ends at once: AddTime on a page, MsgKey in the notice,
   * and the sort order of pages.
   */
  readonly id: number;
  /** Who applied or invited. */
  readonly applicant: string;
  /** Who would become a member. */
  readonly candidate: string;
  readonly wording: string;
  /**
   * Random for each stored row. Whoever decides must send it back as Authentication, so a notice
   * about an earlier, removed application of the same candidate can't settle a later one.
   */
  readonly token: string;
}

const ANSWER_FIELDS = {
  GroupId: isId,
  HandleMsg: isOneOf<"Agree" | "Reject">("Agree", "Reject"),
  ApprovalMsg: isOptional(isShortText),
  Authentication: isText,
};

interface Decision {
  readonly HandleMsg: "Agree" | "Reject";
  readonly ApprovalMsg?: string;
  readonly Authentication?: string;
}

/** Keeps who waits to get into which group until an owner or admin has decided. */
export class GroupApplications implements Topic {
  /**
   * Both handle commands end in decide and differ only in the field that names the candidate. What
   * is left of the request after taking out the two ids is the decision.
   */
  readonly commands = [
    command(
      "group_open_http_svc.get_pendency",
      { Type: isOptional(isText), StartTime: isWholeNumber },
      ({ Type, StartTime }, { userId }) =>
        this.page(userId, Type === GroupType.GRP_COMMUNITY, StartTime),
    ),

    command(
      "group_open_http_svc.handle_apply_join_group",
      { ...ANSWER_FIELDS, Applicant_Account: isId },
      ({ GroupId, Applicant_Account, ...decision }, call) =>
        this.decide(GroupId, Applicant_Account, decision, call),
    ),

    command(
      "group_open_http_svc.handle_invite_join_permission_group",
      { ...ANSWER_FIELDS, Invited_Account: isId },
      ({ GroupId, Invited_Account, ...decision }, call) =>
        this.decide(GroupId, Invited_Account, decision, call),
    ),
  ];

  private readonly insert: Statement;
  private readonly change: Statement;
  private readonly readNewest: Statement<{ id: number }>;
  private readonly readOne: Statement<Application>;
  private readonly readPage: Statement<Application & { groupName: string }>;
  private readonly remove: Statement;
  private readonly removeAll: Statement<{ groupId: string }>;

  constructor(
    private readonly services: {
      readonly database: Database;
      readonly positions: Positions;
      readonly profiles: Profiles;
      readonly blacklist: Blacklist;
      readonly groups: Groups;
      readonly membership: Membership;
      readonly news: GroupNews;
    },
  ) {
    const { database } = services;
    const columns = "a.group_id AS groupId, a.id, a.applicant, a.candidate, a.wording, a.token";
    this.insert = database.prepare(
      `INSERT OR REPLACE INTO group_applications (group_id, id, applicant, candidate, wording, token)
       VALUES (?, ?, ?, ?, ?, ?)`,
    );
    // Leaves id and token as they are, so the notices that managers got for the first request
    // still fit the row.
    this.change = database.prepare(
      "UPDATE group_applications SET applicant = ?, wording = ? WHERE group_id = ? AND candidate = ?",
    );
    this.readNewest = database.prepare(
      "SELECT coalesce(max(id), 0) AS id FROM group_applications WHERE group_id = ?",
    );
    this.readOne = database.prepare(
      `SELECT ${columns} FROM group_applications a WHERE group_id = ? AND candidate = ?`,
    );
    // Starts from the caller's own memberships, so somebody who manages no group gets an empty
    // page rather than a refusal. The type comparison yields 1 or 0 and is matched with the second
    // parameter, which splits communities from other groups. One row beyond the page is read to
    // learn whether more follow. The group id breaks ties, since application ids are unique only
    // within a group.
    this.readPage = database.prepare(
      `SELECT ${columns}, g.name AS groupName
       FROM group_members m JOIN groups g USING (group_id) JOIN group_applications a USING (group_id)
       WHERE m.user_id = ? AND m.role IN ('${GroupRole.GRP_MBR_ROLE_OWNER}', '${GroupRole.GRP_MBR_ROLE_ADMIN}')
         AND (g.type = '${GroupType.GRP_COMMUNITY}') = ?
         AND NOT EXISTS (SELECT 1 FROM blacklist b WHERE b.user_id = m.user_id AND b.blocked_id = a.candidate)
       ORDER BY a.id, a.group_id LIMIT ${PAGE_SIZE + 1} OFFSET ?`,
    );
    this.remove = database.prepare(
      "DELETE FROM group_applications WHERE group_id = ? AND candidate = ?",
    );
    // Gives back the groups of the deleted rows, which withdrawAll needs to tell their managers.
    this.removeAll = database.prepare(
      "DELETE FROM group_applications WHERE candidate = ? RETURNING group_id AS groupId",
    );
  }

  /**
   * Asks the owner and the admins, once, whoever asks again. Those who have blocked the candidate hear nothing of him.
   * Call it within a change.
   */
  add(group: Group, candidate: string, wording: string, call: Call): void {
    const { positions, groups, membership, blacklist, news } = this.services;
    const { groupId } = group;
    const known = this.readOne.get(groupId, candidate);
    // Suppose ben invited anna, and carl now invites her too. As long as ben could still invite
    // her, carl's request changes nothing. If anna applies herself, or ben asks again with other
    // words, the row takes over the caller and the wording. No manager gets a second notice in any
    // of these cases.
    if (known) {
      // Who wants to come himself no longer depends on who has invited him, and an inviter whom he has blocked or deleted
      // meanwhile can't bring him in.
      const isNews =
        call.userId === candidate ||
        call.userId === known.applicant ||
        !membership.canBeInvited(candidate, known.applicant);
      if (isNews) this.change.run(call.userId, wording, groupId, candidate);
      return;
    }

    // The present position alone need not lie above the newest id. With both at 500 the next id is
    // 501. In a group without applications the newest counts as 0, so the position decides unless
    // it is below 1.
    const id = Math.max(positions.now(), this.readNewest.get(groupId)!.id + 1);
    const token = randomBytes(TOKEN_BYTES).toString("base64url");
    this.insert.run(groupId, id, call.userId, candidate, wording, token);
    for (const { userId } of groups.managersOf(groupId)) {
      // readPage leaves out the same people by its own look at the blacklist, so a manager who
      // gets no notice doesn't find the candidate in his list either. Change both together.
      if (blacklist.hasBlocked(userId, candidate)) continue;
      news.notify(
        userId,
        group,
        {
          ReportType: GroupNoticeType.APPLICATION,
          MsgKey: id,
          Authentication: token,
          RemarkInfo: wording,
        },
        call,
      );
    }
  }

  /** The candidate has become a member in another way. Call it within a change. */
  handleJoined(groupId: string, candidate: string): void {
    this.remove.run(groupId, candidate);
  }

  /** The caller's account ends. Call it within a change. */
  withdrawAll(call: Call): void {
    // Only rows with the caller as candidate go. Invitations that he sent to others stay, and
    // accept checks those again through canBeInvited.
    for (const { groupId } of this.removeAll.all(call.userId)) {
      // The group must still be found here, so an application may not outlive its group.
      this.tellSettled(this.services.groups.find(groupId)!, call);
    }
  }

  /** `StartTime` is the number of applications that came on earlier pages. */
  private page(userId: string, isCommunity: boolean, start: number): GroupApplicationsAnswer {
    // With 45 applications, start 0 reads 21 rows, returns 20 and gives 20 as the next start.
    // Start 20 gives 40, and start 40 reads the last 5 and gives 0, which means that nothing
    // follows.
    const found = this.readPage.all(userId, isCommunity ? 1 : 0, Math.max(start, 0));
    return {
      NextStartTime: found.length > PAGE_SIZE ? start + PAGE_SIZE : 0,
      PendencyList: found.slice(0, PAGE_SIZE).map((application) => this.record(application)),
    };
  }

  private record(application: Application & { groupName: string }): GroupApplicationRecord {
    const { applicant, candidate } = application;
    // The row has no field for its kind: it is an application if the applicant is the candidate
    // himself, and an invitation otherwise.
    const { APPLICATION, INVITATION } = GroupApplicationType;
    return {
      AddTime: application.id,
      GroupId: application.groupId,
      GroupName: application.groupName,
      From_Account: applicant,
      FromUserNickName: this.services.profiles.senderOf(applicant).nick,
      To_Account: candidate,
      Authentication: application.token,
      PendencyType: applicant === candidate ? APPLICATION : INVITATION,
      ApplyInviteMsg: application.wording,
      Handled: 0,
    };
  }

  private decide(groupId: string, candidate: string, decision: Decision, call: Call) {
    const { group, member } = this.services.groups.enter(groupId, call.userId);
    demand(isManager(member));
    const application = this.readOne.get(groupId, candidate);
    // A missing row and a wrong token get the same answer. It also meets the second of two
    // managers who decide on one request, since the first has removed the row.
    if (!application || application.token !== decision.Authentication) {
      throw new Refusal(ErrorCode.APPLICATION_NOT_FOUND);
    }

    // Goes before the outcome is carried out, so the row is gone also when accept finds that the
    // candidate is a member already and does nothing more.
    this.remove.run(groupId, candidate);
    if (decision.HandleMsg === "Agree") this.accept(group, application, decision.ApprovalMsg, call);
    else this.refuse(group, application, decision.ApprovalMsg, call);
    return {};
  }

  private accept(
    group: Group,
    { applicant, candidate }: Application,
    answer: string | undefined,
    call: Call,
  ): void {
    const { groups, membership, news } = this.services;
    if (groups.memberOf(group.groupId, candidate)) return;
    // Meanwhile the candidate may have blocked who invited, cancelled the account, or joined many groups.
    if (!membership.canBeInvited(candidate, applicant)) {
      // The manager gets the same code as for a request that isn't there, so he can't tell from it
      // what has changed about the candidate.
      throw new Refusal(ErrorCode.APPLICATION_NOT_FOUND);
    }
    if (membership.isAtLimit(group, candidate, applicant)) {
      throw new Refusal(ErrorCode.TOO_MANY_GROUPS);
    }
    if (membership.isFull(group)) throw new Refusal(ErrorCode.GROUP_FULL);

    membership.add(group, candidate, GroupRole.GRP_MBR_ROLE_MEMBER);
    const { JOINED, INVITED } = GroupNoticeType;
    // Who applied gets the manager's text. Who was invited only hears that he is in, and the text
    // isn't passed on.
    const notice =
      applicant === candidate
        ? { ReportType: JOINED, RemarkInfo: answer }
        : { ReportType: INVITED };
    news.notify(candidate, group, notice, call);
    membership.welcome(group, [candidate], call);
  }

  private refuse(
    group: Group,
    { applicant }: Application,
    answer: string | undefined,
    call: Call,
  ): void {
    const notice = { ReportType: GroupNoticeType.APPLICATION_REFUSED, RemarkInfo: answer };
    // A refused invitation is reported to the inviter, and the candidate isn't told.
    this.services.news.notify(applicant, group, notice, call);
    this.tellSettled(group, call);
  }

  private tellSettled(group: Group, call: Call): void {
    const { groups, news } = this.services;
    const settled = { ReportType: GroupNoticeType.APPLICATION_SETTLED };
    // The manager who has just decided isn't left out. The notice names neither candidate nor
    // outcome, only that something in this group was settled.
    for (const { userId } of groups.managersOf(group.groupId)) {
      news.notify(userId, group, settled, call);
    }
  }
}
