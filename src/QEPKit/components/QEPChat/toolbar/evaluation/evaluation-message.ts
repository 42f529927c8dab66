import { CustomBusinessID } from "../../../../shared/constants.ts";

const FORMAT_VERSION = 1;
/** Other clients show these words as they are. */
const DESCRIPTION = "对本次的服务评价";

/** What a custom message carries that rates a service. Who gives no stars gives a score of 0. */
export function createEvaluation(score: number, comment: string) {
  const businessID = CustomBusinessID.EVALUATE;
  return {
    data: JSON.stringify({ businessID, version: FORMAT_VERSION, score, comment }),
    description: DESCRIPTION,
    extension: DESCRIPTION,
  };
}

/** Pressing the last of the given stars takes it back. */
export function scoreAfterPress(score: number, pressedStar: number): number {
  return pressedStar === score ? score - 1 : pressedStar;
}
