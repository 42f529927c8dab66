import { getSteadyTime } from "./steady-clock.ts";

/** Knows how far the service's clock is from the local one. The difference stays known after a logout. */
export class TimeManager {
  private _timeOffsetWithServer = 0;

  getServerTimeMs(): number {
    return getSteadyTime() + this._timeOffsetWithServer;
  }

  getServerTimeSeconds(): number {
    return Math.floor(this.getServerTimeMs() / 1000);
  }

  getTimeOffsetWithServer(): number {
    return this._timeOffsetWithServer;
  }

  /** Takes the service's time as that of the moment, by `getSteadyTime`, in which the request was started. */
  calculateTimeOffsetWithServer(requestStartTimeMs: number, serverTimeMs: number): void {
    if (Number.isFinite(serverTimeMs) && serverTimeMs > 0) {
      this._timeOffsetWithServer = serverTimeMs - requestStartTimeMs;
    }
  }
}
