import {
  payloadOf,
  readCall,
  readSignal,
  SIGNAL_BUSINESS_ID,
  TYPES,
  type ReceivedCall,
  type ReceivedSignal,
} from "#messaging";

/** A message that travels between the clients of a call, and stays in the chat as the call's record. */
export interface CallSignaling extends ReceivedSignal {
  /** Missing when nothing more is told of the call. */
  readonly call: ReceivedCall | undefined;
}

/** Reads a custom message's data, which other clients have written. Anything else than a call gives undefined. */
export function readCallSignaling(data: unknown): CallSignaling | undefined {
  const signal = readSignal(data);
  return signal?.businessID === SIGNAL_BUSINESS_ID
    ? { ...signal, call: readCall(signal.data) }
    : undefined;
}

/** Some clients send the call without the signal around it. */
export function isCallMessage(message: Parameters<typeof payloadOf>[0]): boolean {
  const data = payloadOf(message, TYPES.MSG_CUSTOM)?.data;
  return Boolean(readCallSignaling(data) ?? readCall(data));
}
