/*
 * Keeps the current user's own status text and reports status changes to the application as
 * USER_STATUS_UPDATED events. init connects it to the rest: API names whose code is loaded late,
 * the parameter rules, a workflow step for the time after a reconnection, and subscriptions to
 * pushes, logout and destroy. Pushed statuses go straight out, while the workflow step first
 * compares the text it is given with the one in _customStatus.
 */
import { registerValidateConfig } from "../core/api/api-registry.ts";
import { registerLateApi } from "../core/api/late-operations.ts";
import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { EVENT, InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import { getCurrentUserID } from "../core/shared/instance-options.ts";
import type { StepInput } from "../core/workflows/workflow-contents.ts";
import { registerWorkflowStep } from "../core/workflows/workflow-manager.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import type { StatusPush } from "../protocol/index.ts";
import { decodeBase64Text } from "./base64-text.ts";

export interface UserStatus {
  readonly userID: string;
  readonly statusType: number;
  readonly customStatus: string;
  readonly onlineDevices?: readonly string[];
}

/** Who is online, and the words that people put beside it. */
export class UserStatusModule {
  /** The current user's own words, in plain text. */
  private _customStatus = "";

  init(): void {
    registerLateApi({
      apiNames: ["setSelfStatus", "getUserStatus", "subscribeUserStatus", "unsubscribeUserStatus"],
      // The import runs when load is called, and the new object gets this module so that it can
      // reach the text kept here.
      load: async () => new (await import("./status-requests.ts")).StatusRequests(this),
    });
    // STATUS_RULES is a const further down, so init may run only after the whole module has been
    // evaluated.
    registerValidateConfig(STATUS_RULES);
    registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      WORKFLOW_STEP.USER_STATUS_UPDATE,
      this.handleReOnline,
      this,
    );

    const { notificationCenter } = ChatCore;
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.USER_STATUS_UPDATE,
      this.handleStatusPush,
      this,
    );
    // Without this the text of one user could still be there when the next one logs in.
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.reset, this);
  }

  /** Takes the text as the service sends it. */
  setCustomStatus(encodedText: string | undefined): void {
    this._customStatus = decodeBase64Text(encodedText);
  }

  /** Takes the text as the user has written it. */
  handleOwnWords(customStatus: string): void {
    this._customStatus = customStatus;
  }

  /**
   * Leaves _customStatus alone. An entry without Platform gets no onlineDevices key at all, since
   * spreading undefined adds nothing.
   */
  private handleStatusPush({ UserStatusList }: StatusPush): void {
    emitStatuses(
      UserStatusList.map(({ To_Account, Status, CustomStatus, Platform }) => ({
        userID: To_Account,
        statusType: Status,
        customStatus: decodeBase64Text(CustomStatus),
        ...(Platform && { onlineDevices: Platform }),
      })),
    );
  }

  /** Another device may have changed the words meanwhile. */
  private handleReOnline({
    data,
  }: StepInput<"sync-server-info-after-re-online", "user-status-update">): void {
    // The old text must be read before setCustomStatus overwrites it. With "at home" kept and "at
    // the sea" sent, one event goes out; equal texts stay silent.
    const known = this._customStatus;
    this.setCustomStatus(data.customStatus);
    if (this._customStatus !== known) emitStatuses([this.getSelfStatus()]);
  }

  getSelfStatus(): UserStatus {
    return {
      userID: getCurrentUserID(),
      statusType: TYPES.USER_STATUS_ONLINE,
      customStatus: this._customStatus,
    };
  }

  private reset(): void {
    this._customStatus = "";
  }
}

/**
 * unsubscribeUserStatus does not use this, so its list may be empty or left out.
 */
const requiredUsers = { required: true, rules: ["array"], allowEmpty: false };

const STATUS_RULES = {
  auth: {
    setSelfStatus: true,
    getUserStatus: true,
    subscribeUserStatus: true,
    unsubscribeUserStatus: true,
  },
  params: {
    setSelfStatus: { customStatus: { required: true, rules: ["string"], allowEmpty: true } },
    getUserStatus: { userIDList: requiredUsers },
    subscribeUserStatus: { userIDList: requiredUsers },
    unsubscribeUserStatus: { userIDList: { rules: ["array"], allowEmpty: true } },
  },
};

function emitStatuses(data: readonly UserStatus[]): void {
  const name = EVENT.USER_STATUS_UPDATED;
  ChatCore.notificationCenter.emitOuterEvent(name, { name, data });
}
