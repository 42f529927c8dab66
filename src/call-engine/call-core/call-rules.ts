/*
 * How long calls wait for what. Each rule says who waits. Times are milliseconds, unless their names say seconds.
 */

/** Whoever is called, when the caller doesn't say how long. */
export const DEFAULT_TIMEOUT_SECONDS = 30;
/** Whatever the invitation says: whoever has sent it may have gone without a word. */
export const LONGEST_RINGING_SECONDS = 300;

/**
 * The messaging client tells sooner that somebody hasn't answered; these help when it can't. Both come on top of the
 * invitation's own time.
 */
export const patienceBeyondTimeout = {
  /** Whose phone rings. */
  callee: 5000,
  /** Everybody else in the call, who may hear of the answer later. */
  others: 10_000,
};

export const longestWaits = {
  /** Who calls or accepts: until the service has taken it. */
  service: 10_000,
  /** Who logs out: until the others have heard of the last hang-up. */
  goodbye: 1000,

  /** Who has accepted has so long to get into the room, and is expected there for as long. */
  wayIntoRoom: 15_000,
  /** Who enters a room sees by then whoever is in it. */
  wayIntoSight: 4000,
  /** Who leaves a room, before asking for anything else. */
  exit: 5000,
  /** Who leaves a room: until the service has said how many others stay. */
  count: 1500,

  /** Who is left in the room. A client that changes its connection is gone for a moment. */
  alone: 3000,
  /** After a break of the own line, or of the service, the others are listed by then, if they are there. */
  listing: 5000,
  /**
   * Who is in a call without a media connection. The service keeps a lost member for 30 s (`KEEP_LOST_MEMBER_MS` in
   * `services/media`), then the others are alone: by now they have finished.
   */
  media: 40_000,
};

/** Between two attempts to enter a room, while the line is away. */
export const ENTRANCE_PAUSE_MS = 1000;
