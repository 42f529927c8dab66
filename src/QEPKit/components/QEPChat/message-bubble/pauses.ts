const SHORTEST_PAUSE_S = 600;

/** Messages that follow each other closely share the time of the first. Times are in seconds; 0 is none. */
export function isPauseBefore(time: number, previousTime: number): boolean {
  return time > 0 && (previousTime <= 0 || time - previousTime >= SHORTEST_PAUSE_S);
}
