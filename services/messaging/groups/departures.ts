import { GroupNoticeType, GroupRole, GroupTipOperation, GroupType } from "#messaging/protocol";
import type { Database } from "../../database/database.ts";
import { Call, NO_INSTANCE } from "../call.ts";
import type { Pushes } from "../pushes.ts";
import type { GroupNews } from "./group-news.ts";
import { isOwner } from "./group-rights.ts";
import type { Group, GroupMember, Groups } from "./groups.ts";
import type { LiveGroups } from "./live-groups.ts";
import type { Membership } from "./membership.ts";

/** Lets members go by themselves, and looks after what they leave behind. */
export class Departures {
  constructor(
    private readonly services: {
      readonly database: Database;
      readonly pushes: Pushes;
      readonly groups: Groups;
      readonly membership: Membership;
      readonly news: GroupNews;
      readonly liveGroups: LiveGroups;
    },
  ) {}

  /** For good, as when an account ends. */
  async leaveAll(userId: string): Promise<void> {
    const { database, pushes, groups } = this.services;
    for (;;) {
      const group = groups.anyOf(userId);
      if (!group) return;

      const call = new Call({ userId, instanceId: NO_INSTANCE });
      database.change(() => {
        this.leave(group, groups.memberOf(group.groupId, userId)!, call);
      });
      pushes.send(call.pushes);
      // A large group takes a moment. Everybody else gets on before the next one.
      await database.saved();
    }
  }

  /** An owner's group passes to a successor, and ends with its last member. Call it within a change. */
  leave(group: Group, member: GroupMember, call: Call): void {
    const { groups, membership, news, liveGroups } = this.services;
    const successor = isOwner(member) && this.findSuccessor(group);
    if (successor) membership.changeOwner(group, member, successor, call);

    membership.remove(member);
    news.notify(member.userId, group, { ReportType: GroupNoticeType.QUIT }, call);
    const memberCount = groups.memberCountOf(group.groupId);
    if (memberCount === 0) {
      if (group.type === GroupType.GRP_AVCHATROOM) liveGroups.close(group, call);
      groups.remove(group);
      return;
    }
    news.tell(
      group,
      {
        OpType: GroupTipOperation.GRP_TIP_MBR_QUIT,
        List_Account: [member.userId],
        MemberNum: memberCount,
      },
      call,
    );
  }

  /** An admin, or else whoever is there longest, whatever the application calls him. */
  private findSuccessor({ groupId }: Group): GroupMember | undefined {
    const { groups } = this.services;
    const { GRP_MBR_ROLE_ADMIN, GRP_MBR_ROLE_MEMBER, GRP_MBR_ROLE_CUSTOM } = GroupRole;
    const [admin] = groups.membersOf(groupId, { roles: [GRP_MBR_ROLE_ADMIN], limit: 1 });
    const roles = [GRP_MBR_ROLE_MEMBER, GRP_MBR_ROLE_CUSTOM];
    const [member] = groups.membersOf(groupId, { roles, limit: 1 });
    return admin ?? member;
  }
}
