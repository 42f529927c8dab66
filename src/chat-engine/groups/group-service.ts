import type { ChatResponse, GroupProfile } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { notBuiltYet } from "../engine/not-built-yet.ts";

/** Somebody who asks to join a group, or was invited and waits for a word. */
export interface GroupApplicationItem {
  readonly groupID: string;
  /** 0 when the applicant asks; otherwise `userID` was invited. */
  readonly applicationType: number;
  readonly applicant?: string;
  readonly userID?: string;
}

/** Until the messaging client knows groups, nobody has joined one. */
export class QEPGroupService extends EngineServiceBase {
  private static instance: QEPGroupService | undefined;

  readonly serv = "QEPGroupService";

  static getInstance(): QEPGroupService {
    return (this.instance ??= new QEPGroupService());
  }

  init(): void {}

  getGroupList(): Promise<ChatResponse<{ groupList: GroupProfile[] }>> {
    return Promise.resolve({ code: 0, data: { groupList: [] } });
  }

  getGroupApplicationList(): Promise<ChatResponse<{ applicationList: GroupApplicationItem[] }>> {
    return Promise.resolve({ code: 0, data: { applicationList: [] } });
  }

  handleGroupApplication(_decision: {
    handleAction: "Agree" | "Reject";
    application: GroupApplicationItem;
  }): Promise<ChatResponse<object>> {
    return Promise.reject(notBuiltYet("QEPGroupService.handleGroupApplication"));
  }
}
