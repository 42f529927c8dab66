import type { PluginOperations } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";

/** The groups of the user, and what can be done with them. */
export class QEPGroupService extends ClientAccess {
  private static instance: QEPGroupService | undefined;

  readonly serv = "QEPGroupService";

  static getInstance(): QEPGroupService {
    return (this.instance ??= new QEPGroupService());
  }

  init(): void {}

  readonly getGroupList = async () => this.ask("getGroupList");

  readonly getGroupApplicationList: PluginOperations["getGroupApplicationList"] = async () =>
    this.ask("getGroupApplicationList");

  readonly searchGroupByID: PluginOperations["searchGroupByID"] = async (groupID) =>
    this.ask("searchGroupByID", groupID);

  readonly joinGroup: PluginOperations["joinGroup"] = async (options) =>
    this.ask("joinGroup", options);

  readonly quitGroup: PluginOperations["quitGroup"] = async (groupID) =>
    this.ask("quitGroup", groupID);

  readonly dismissGroup: PluginOperations["dismissGroup"] = async (groupID) =>
    this.ask("dismissGroup", groupID);

  readonly handleGroupApplication: PluginOperations["handleGroupApplication"] = async (decision) =>
    this.ask("handleGroupApplication", decision);
}
