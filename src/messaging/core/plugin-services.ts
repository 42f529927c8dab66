import {
  ApiManager,
  registerApi,
  registerExperimentalAPI,
  registerInterceptor,
  registerValidateConfig,
  requireAuth,
} from "./api/api-registry.ts";
import { NEED_LOG_API } from "./api/logged-operations.ts";
import { validateParameters } from "./api/parameter-rules.ts";
import { ChatCore } from "./client-hub.ts";
import {
  PUSH,
  QUALITY_METRICS,
  SDK_INFO,
  SEND_MESSAGE_STAT,
  WEB_PUSH_ACCOUNT_TYPE,
} from "./constants/internal-constants.ts";
import { TYPES } from "./constants/public-types.ts";
import { ChatError } from "./errors/chat-error.ts";
import { ERROR_CODE } from "./errors/error-codes.ts";
import { getErrorMessage } from "./errors/error-text-lookup.ts";
import { EVENT, InnerEvent, InnerEventSubType, SignalingEvent } from "./events/event-names.ts";
import { calcBodyCRC } from "./packets/body-checksum.ts";
import { filterProtocolDataInvalidFields } from "./packets/body-cleaning.ts";
import {
  generateBvsSpecifiedData,
  generateProtocolData,
  generateSequence,
  generateSSOLogProtocolData,
  getCommonHead,
  getRequestId,
} from "./packets/packet-builder.ts";
import { buildAndSendPacket } from "./shared/service-requests.ts";
import { isC2CConv, isCommunity, isGroupConv, isTopic } from "./shared/conversation-ids.ts";
import { deepMerge } from "./shared/counting-merge.ts";
import { updateGroupAtInfo } from "./shared/group-mentions.ts";
import { setGroupTipsUserInfo } from "./shared/group-tip-author.ts";
import { getCurrentUserID, isUnlimitedAVChatRoom } from "./shared/instance-options.ts";
import { buildLastMessage, getMessagePreviewText, t } from "./shared/last-message.ts";
import { getHostSite, isInternational } from "./shared/site.ts";
import { utils } from "./utils/index.ts";
import { registerWorkflowStep, WorkflowManager } from "./workflows/workflow-manager.ts";
import { WORKFLOW_DEFINITIONS, WORKFLOW_NAME, WORKFLOW_STEP } from "./workflows/workflow-table.ts";

/** All that a plug-in gets of the client, and its only way in. */
export type PluginCore = ReturnType<typeof createPluginCore>;

export function createPluginCore() {
  const { taskScheduler, timeManager } = ChatCore;
  const packetFunctions = {
    calcBodyCRC,
    filterProtocolDataInvalidFields,
    generateBvsSpecifiedData,
    generateProtocolData,
    generateSSOLogProtocolData,
    generateSequence,
    getCommonHead,
    getHostSite,
    getRequestId,
    taskScheduler,
    timeManager,
  };
  return {
    ...ChatCore,
    InnerEvent,
    InnerEventSubType,
    OuterEvent: EVENT,
    OuterConstant: TYPES,
    SignalingEvent,
    apiMap: ApiManager.getInstance().getApiMap(),
    utils,
    constants: {
      ERROR_CODE,
      InnerEvent,
      NEED_LOG_API,
      OuterConstant: TYPES,
      OuterEvent: EVENT,
      PUSH,
      QUALITY_METRICS,
      SDK_INFO,
      SEND_MESSAGE_STAT,
      SignalingEvent,
      WEB_PUSH_ACCOUNT_TYPE,
      WORKFLOW_DEFINITIONS,
      WORKFLOW_NAME,
      WORKFLOW_STEP,
    },
    helper: {
      ...utils,
      ...packetFunctions,
      ChatError,
      registerApi,
      registerExperimentalAPI,
      registerInterceptor,
      registerValidateConfig,
      registerWorkflowStep,
    },
    common: {
      ...packetFunctions,
      ChatError,
      WorkflowManager,
      buildAndSendPacket,
      buildLastMessage,
      deepMerge,
      getCurrentUserID,
      getErrorMessage,
      getMessagePreviewText,
      isC2CConv,
      isCommunity,
      isGroupConv,
      isInternational,
      isTopic,
      isUnlimitedAVChatRoom,
      registerInterceptor,
      registerValidateConfig,
      requireAuth,
      setGroupTipsUserInfo,
      t,
      updateGroupAtInfo,
      validateParameters,
      workflowManager: WorkflowManager.getInstance(),
    },
  };
}
