/** A hosted service may name a transparent picture for a video without a cover. The app fills it in from its settings. */
export const videoCovers = { placeholderAddress: "" };

/** The first address of a real cover; empty when there is none. */
export function findCover(...addresses: readonly (string | undefined)[]): string {
  const { placeholderAddress } = videoCovers;
  return addresses.find((address) => address && address !== placeholderAddress) ?? "";
}
