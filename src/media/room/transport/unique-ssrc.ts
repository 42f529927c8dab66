const SSRC_RANGE = 2 ** 32;

const usedSsrcs = new Set<number>([
  // Stands for "no SSRC" on the wire.
  0,
]);

/** A random SSRC that this page never had before. */
export function generateUniqueSsrc(): number {
  let ssrc: number;
  do ssrc = Math.floor(Math.random() * SSRC_RANGE);
  while (usedSsrcs.has(ssrc));

  usedSsrcs.add(ssrc);
  return ssrc;
}
