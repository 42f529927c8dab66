import { firstPositionAt } from "../positions.ts";
import { type Check, isText } from "../../requests/request-checks.ts";

/** "MsgSeq_MsgRandom_MsgTimeStamp" of a one-to-one message. */
const MESSAGE_KEY = /^(\d{1,15})_(\d{1,15})_(\d{1,10})$/;

export const isMessageKey: Check<string> = (value): value is string =>
  isText(value) && MESSAGE_KEY.test(value);

/** What a checked key says of its message: the numbers that both sides know, and between which positions it lies. */
export function readMessageKey(key: string) {
  const [sequence, random, time] = MESSAGE_KEY.exec(key)!.slice(1).map(Number);
  return { sequence, random, from: firstPositionAt(time), to: firstPositionAt(time + 1) };
}
