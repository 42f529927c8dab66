import { CallMediaType, CallStatus, CallStatusName } from "../constants.ts";
import type { CallState } from "../store/call-state.ts";

/** How the host is told of the call. A call that rings has the same names for both sides. */
export function getCallStatusName(call: Readonly<CallState>): CallStatusName {
  const { callStatus, callMediaType, isGroup } = call;
  if (callStatus === CallStatus.IDLE) return CallStatusName.IDLE;
  if (callStatus === CallStatus.CALLING) return dialingName(isGroup);

  const isAudio = callMediaType === CallMediaType.AUDIO;
  if (isGroup) {
    return isAudio ? CallStatusName.CALLING_GROUP_AUDIO : CallStatusName.CALLING_GROUP_VIDEO;
  }
  return isAudio ? CallStatusName.CALLING_C2C_AUDIO : CallStatusName.CALLING_C2C_VIDEO;
}

export function dialingName(isGroup: boolean): CallStatusName {
  return isGroup ? CallStatusName.DIALING_GROUP : CallStatusName.DIALING_C2C;
}
