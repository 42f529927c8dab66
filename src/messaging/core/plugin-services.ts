import { ConvModifyPushType, IS_TOPIC_MESSAGE } from "../protocol/index.ts";
import {
  ApiManager,
  registerApi,
  registerExperimentalAPI,
  registerInterceptor,
  registerValidateConfig,
  requireAuth,
  validateAndExecute,
} from "./api/api-registry.ts";
import { registerLateApi } from "./api/late-operations.ts";
import { NEED_LOG_API } from "./api/logged-operations.ts";
import { validateParameters } from "./api/parameter-rules.ts";
import { ChatCore } from "./client-hub.ts";
import { builtInPlugins, liteChatInstanceMap } from "./created-clients.ts";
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

/*
 * How to add a plug-in: give its topic a folder beside `friends/`, with the plug-in in its `index.ts`:
 *
 *     export const Translation = {
 *       name: "Translation",
 *       install(core: PluginCore): void {
 *         const languages = new LanguageList(core);
 *         core.helper.registerApi({ apiName: "getLanguages", context: languages });
 *         core.helper.registerLateApi({
 *           apiNames: ["translateText"],
 *           load: async () => new (await import("./translator.ts")).Translator(core, languages),
 *         });
 *         core.helper.registerValidateConfig({ auth: TRANSLATION_LOGIN_MARKS, params: TRANSLATION_RULES });
 *       },
 *     };
 *
 * - `registerApi` is for what a page needs from the log-in on: lists, whatever hears pushes, and all that creates or
 *   reads a message. `registerLateApi` is for the rest, such as uploads, search and administration: its module comes
 *   with the first call. It keeps nothing: what has to last belongs to a class that comes with the page.
 * - `install` runs anew for every client that a page creates. Make all objects in there, and empty them at
 *   `InnerEvent.LOGOUT`, so that nothing of one user is left for the next.
 * - Import what has no state: constants, `ChatError`, `isGroupConv`. Take from `core` what has, and whatever works with
 *   it: the stores, the log, `buildAndSendPacket`. The constants in `core` are for plug-ins of the application, which
 *   cannot import ours.
 * - The type of what the plug-in offers derives from its classes, as in `friends/friend-operations.ts`, and is added to
 *   `PluginOperations` in `plugin-operations.ts`. Nobody writes a signature twice.
 * - Export the plug-in at the room's door, and name it in the chat engine's `messaging-plugins.ts`, which installs it.
 *   A page that doesn't import it stays without its code, provided that nothing runs when its modules are loaded. So the
 *   plug-in is a plain object, or made by a `new` that is marked as `@__PURE__`.
 */

/** All that a plug-in gets of the client. */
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
      ConvModifyPushType,
      ERROR_CODE,
      IS_TOPIC_MESSAGE,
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
      registerLateApi,
      registerValidateConfig,
      registerWorkflowStep,
    },
    common: {
      ...packetFunctions,
      ChatError,
      WorkflowManager,
      buildAndSendPacket,
      buildLastMessage,
      builtInPlugins,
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
      liteChatInstanceMap,
      registerInterceptor,
      registerValidateConfig,
      requireAuth,
      setGroupTipsUserInfo,
      t,
      updateGroupAtInfo,
      validateAndExecute,
      validateParameters,
      workflowManager: WorkflowManager.getInstance(),
    },
  };
}
