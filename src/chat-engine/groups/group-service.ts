import type { ChatResponse, GroupProfile } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";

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
}
