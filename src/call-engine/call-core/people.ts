import { longestWaits, patienceBeyondTimeout } from "./call-rules.ts";
import { after } from "./waiting.ts";

export type Whereabouts = "invited" | "expected" | "here";

interface Present {
  readonly whereabouts: Whereabouts;
  readonly since: number;
  /** By what others say. */
  readonly isInRoom: boolean;
}

/** Everybody else in a call: who is invited, expected or there, and until when. */
export class People {
  /** Each change makes a new record, by which a timer knows whether it is still meant. */
  private readonly present = new Map<string, Present>();
  private readonly known = new Set<string>();
  private readonly participants = new Set<string>();
  private isRoomOpen = false;

  constructor(private readonly handleLate: (userID: string, whereabouts: Whereabouts) => void) {}

  get userIDs(): string[] {
    return [...this.present.keys()];
  }

  get isEmpty(): boolean {
    return this.present.size === 0;
  }

  /** Whether there is anybody to talk to, now or in a moment. */
  get isAnybodyComing(): boolean {
    return [...this.present.values()].some(({ whereabouts }) => whereabouts !== "invited");
  }

  get isAnybodyHere(): boolean {
    return [...this.present.values()].some(({ whereabouts }) => whereabouts === "here");
  }

  /**
   * Whether others can talk without this user once those are there who are on their way. Who isn't seen soon has hung up
   * before anybody could see it: for him alone no phone goes on ringing.
   */
  get canGoOnAlone(): boolean {
    const earliest = this.isRoomOpen ? Date.now() - longestWaits.wayIntoSight : 0;
    const isAnybodyOnTheWay = [...this.present.values()].some(
      ({ whereabouts, since }) => whereabouts === "expected" && since > earliest,
    );
    return isAnybodyOnTheWay && this.present.size > 1;
  }

  find(userID: string): Whereabouts | undefined {
    return this.present.get(userID)?.whereabouts;
  }

  /** Also when they have just left. */
  get onlyOne(): string | undefined {
    return this.known.size === 1 ? [...this.known][0] : undefined;
  }

  /** Who is only invited isn't. */
  isInCall(userID: string): boolean {
    const whereabouts = this.find(userID);
    return whereabouts === "expected" || whereabouts === "here";
  }

  /** Also true of whoever has left since. */
  hasBeenInCall(userID: string): boolean {
    return this.participants.has(userID);
  }

  invite(userID: string, timeoutSeconds: number): void {
    this.set(userID, "invited", timeoutSeconds * 1000 + patienceBeyondTimeout.others);
  }

  /** Nobody can be late before there is a room to come to. */
  expect(userID: string, { isInRoom = false } = {}): void {
    const wayMs = isInRoom ? longestWaits.wayIntoSight : longestWaits.wayIntoRoom;
    this.set(userID, "expected", this.isRoomOpen ? wayMs : undefined, isInRoom);
  }

  enter(userID: string): void {
    this.set(userID, "here");
  }

  remove(userID: string): void {
    this.present.delete(userID);
  }

  /** This user is in the room: from now on others may be late. */
  openRoom(): void {
    this.isRoomOpen = true;
    for (const [userID, record] of this.present) {
      if (record.whereabouts === "expected") this.expect(userID, record);
    }
  }

  private set(
    userID: string,
    whereabouts: Whereabouts,
    patienceMs?: number,
    isInRoom = false,
  ): void {
    const record = { whereabouts, since: Date.now(), isInRoom };
    this.present.set(userID, record);
    this.known.add(userID);
    if (whereabouts !== "invited") this.participants.add(userID);
    if (patienceMs === undefined) return;

    after(patienceMs, () => {
      if (this.present.get(userID) !== record) return;

      this.remove(userID);
      this.handleLate(userID, whereabouts);
    });
  }
}
