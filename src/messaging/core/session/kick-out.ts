/*
 * Ends the user's session and tells the application so when the service declares it invalid. The
 * word comes in a pushed notice or as the refusal of a request with one of the listed codes. Both
 * ways look up a kick in a table, check that it concerns the session in the login store, and meet
 * in one method that leaves the ending to LoginAction. Nothing is remembered here: LoginAction's
 * pending logout and the login store tell whether there is still a session to end.
 */
import { type ForcedOfflineBody, KickType, LogOutReason } from "../../protocol/index.ts";
import { ChatCore } from "../client-hub.ts";
import { TYPES } from "../constants/public-types.ts";
import type { ProtocolData } from "../packets/packet.ts";
import { ERROR_CODE } from "../errors/error-codes.ts";
import { toChatError } from "../errors/operation-failure.ts";
import { EVENT, InnerEvent } from "../events/event-names.ts";
import type { InnerEventContents } from "../events/inner-event-contents.ts";
import { safeStringify } from "../utils/safe-json.ts";
import type { LoginAction } from "./login.ts";

interface Kick {
  /** What the application is told. */
  readonly type: string;
  /** The service has ended the session already. */
  readonly isEndedByService?: boolean;
}

/**
 * Keyed by the notice's kind. A kind that is missing here leaves the session alone.
 */
const KICKS_BY_NOTICE = new Map<number, Kick>([
  [KickType.OTHER_ACCOUNT_LOG_IN, { type: TYPES.KICKED_OUT_MULT_ACCOUNT }],
  [KickType.OTHER_DEVICE_LOG_IN, { type: TYPES.KICKED_OUT_MULT_DEVICE }],
  [KickType.ADMINISTRATION, { type: TYPES.KICKED_OUT_REST_API, isEndedByService: true }],
]);

const KICKS_BY_ERROR = new Map<number, Kick>([
  [ERROR_CODE.KICKED_OUT_MULT_ACCOUNT, { type: TYPES.KICKED_OUT_MULT_ACCOUNT }],
  [ERROR_CODE.KICKED_OUT_MULT_DEVICE, { type: TYPES.KICKED_OUT_MULT_DEVICE }],
  [ERROR_CODE.KICKED_OUT_REST_API, { type: TYPES.KICKED_OUT_REST_API }],
  [ERROR_CODE.MSG_A2KEY_EXPIRED, { type: TYPES.KICKED_OUT_REST_API }],
  [
    ERROR_CODE.ACCOUNT_A2KEY_EXPIRED,
    { type: TYPES.KICKED_OUT_USERSIG_EXPIRED, isEndedByService: true },
  ],
]);

/** Ends the session when the service says that it is no longer valid: in a notice, or by refusing a request. */
export class KickedOutHandler {
  constructor(private readonly loginAction: LoginAction) {}

  init(): void {
    const { notificationCenter } = ChatCore;
    notificationCenter.subscribeInnerEvent(
      InnerEvent.FORCE_OFFLINE,
      this.handleForcedOffline,
      this,
    );
    for (const code of KICKS_BY_ERROR.keys()) {
      notificationCenter.subscribeInnerEvent(
        InnerEvent.ERROR,
        code,
        this.handleRefusedRequest,
        this,
      );
    }
  }

  private handleForcedOffline({ body }: ProtocolData<ForcedOfflineBody>): void {
    for (const { KickoutMsgNotify: notice } of body.EventArray.flatMap(
      ({ C2cNotifyMsgArray }) => C2cNotifyMsgArray ?? [],
    )) {
      // A message without a notice yields no kick, and the check below then stops before it reads
      // the notice.
      const kick = KICKS_BY_NOTICE.get(notice?.KickType);
      // Read anew for each notice: an ending without a logout request clears the login state at
      // once, so a second notice in the same push finds nobody logged in.
      const { isLoggedIn, statusInstanceId } = ChatCore.store.get("login") ?? {};
      if (kick && isLoggedIn && notice.Instid === statusInstanceId) {
        void this.endSession(kick, notice.NewInstInfo);
      }
    }
  }

  /** Several requests may be refused for the same reason, and the logout among them: only one of them counts. */
  private handleRefusedRequest({ errorCode, requestHead }: InnerEventContents["error"]): void {
    const kick = KICKS_BY_ERROR.get(errorCode);
    if (kick && isOfPresentSession(requestHead)) void this.endSession(kick);
  }

  private async endSession(
    { type, isEndedByService }: Kick,
    newInstance: object = {},
  ): Promise<void> {
    // A logout is marked as pending before its answer comes, so further refusals, even that of the
    // logout itself, stop here.
    if (this.loginAction.isEnding()) return;

    const { ssoLog, notificationCenter } = ChatCore;
    ssoLog.warn("kickedOut", `type:${type} newInstance:${safeStringify(newInstance)}`);
    try {
      if (isEndedByService) this.loginAction.handleLogoutCompleted();
      else await this.loginAction.logout(LogOutReason.KICKED_OUT);
    } catch (error) {
      // The session is over here even if the service refused the logout, so the failure is logged
      // and the event still goes out.
      const { message } = toChatError("logout", error);
      ssoLog.debug("_processKickedOutReasonInfo", `_processKickedOutReasonInfo fail ${message}`);
    }
    notificationCenter.emitOuterEvent(EVENT.KICKED_OUT, { name: EVENT.KICKED_OUT, data: { type } });
  }
}

/** Ended sessions may still get answers. */
function isOfPresentSession({ a2, usersig }: ProtocolData["head"]): boolean {
  const { a2Key, userSig } = ChatCore.store.get("login") ?? {};
  // A key in the request's head decides alone. The signature counts for a request without a key,
  // such as a first login, and a head with neither matches nothing.
  return a2 ? a2 === a2Key : Boolean(usersig) && usersig === userSig;
}
