import type { NetworkQuality } from "./call-state.ts";

/** From this level on the user's own network is poor. */
const POOR = 4;
/** Nothing comes of somebody any more. Whatever is better says how well this user receives everybody. */
const LOST = 6;

/**
 * Whose network is to blame, in calls of two as in others: the user's own once it is poor, and those of whom nothing comes,
 * unless that is because the own one is gone.
 */
export function findPoorNetworks(
  qualities: readonly NetworkQuality[],
  ownUserID: string,
): readonly string[] {
  const ownQuality = qualities.find(({ userId }) => userId === ownUserID)?.quality ?? 0;
  const isPoor = ({ userId, quality }: NetworkQuality) =>
    userId === ownUserID ? quality >= POOR : quality >= LOST && ownQuality < LOST;
  return qualities.filter(isPoor).map(({ userId }) => userId);
}
