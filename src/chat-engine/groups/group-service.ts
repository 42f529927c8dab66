import type { ChatResponse, GroupProfile } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;

/** Somebody who asks to join a group, or was invited and waits for a word. */
export interface GroupApplicationItem {
  readonly groupID: string;
  /** 0 when the applicant asks; otherwise `userID` was invited. */
  readonly applicationType: number;
  readonly applicant?: string;
  readonly userID?: string;
}

/** What the client offers once it knows groups. */
export interface GroupOperations {
  searchGroupByID(groupID: string): Answer<{ group: GroupProfile }>;
  joinGroup(options: {
    readonly groupID: string;
    readonly applyMessage?: string;
  }): Answer<{ status: string; group?: GroupProfile }>;
  quitGroup(groupID: string): Answer<{ groupID: string }>;
  dismissGroup(groupID: string): Answer<{ groupID: string }>;
  handleGroupApplication(decision: {
    readonly handleAction: "Agree" | "Reject";
    readonly application: GroupApplicationItem;
  }): Answer<object>;
}

/** Until the messaging client knows groups, nobody has joined one, and the operations fail with its error. */
export class QEPGroupService extends ClientAccess {
  private static instance: QEPGroupService | undefined;

  readonly serv = "QEPGroupService";

  static getInstance(): QEPGroupService {
    return (this.instance ??= new QEPGroupService());
  }

  init(): void {}

  async getGroupList(): Answer<{ groupList: GroupProfile[] }> {
    return { code: 0, data: { groupList: [] } };
  }

  async getGroupApplicationList(): Answer<{ applicationList: GroupApplicationItem[] }> {
    return { code: 0, data: { applicationList: [] } };
  }

  readonly searchGroupByID: GroupOperations["searchGroupByID"] = async (groupID) =>
    this.ask("searchGroupByID", groupID);

  readonly joinGroup: GroupOperations["joinGroup"] = async (options) =>
    this.ask("joinGroup", options);

  readonly quitGroup: GroupOperations["quitGroup"] = async (groupID) =>
    this.ask("quitGroup", groupID);

  readonly dismissGroup: GroupOperations["dismissGroup"] = async (groupID) =>
    this.ask("dismissGroup", groupID);

  readonly handleGroupApplication: GroupOperations["handleGroupApplication"] = async (decision) =>
    this.ask("handleGroupApplication", decision);
}
