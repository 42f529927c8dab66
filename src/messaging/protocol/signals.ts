const SIGNAL_MARK = '"type":"qsignaling"';

/** Whether a custom message is an invitation to a call or an answer to one, by its data and its attached data. */
export function isSignal(data: string, cloudCustomData = ""): boolean {
  const hasSignalFields = data.includes("inviteID") && data.includes("actionType");
  return hasSignalFields || cloudCustomData.includes(SIGNAL_MARK);
}
