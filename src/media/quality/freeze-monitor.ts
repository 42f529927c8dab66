import { environment } from "../base/platform/environment.ts";

interface Freeze {
  /** In milliseconds. */
  duration: number;
}

/** "data" didn't come, "render" wasn't shown. */
type FreezeKind = "data" | "render";

/** How long each remote picture stood still since the last heartbeat. */
export class FreezeMonitorMap {
  private readonly freezes: Readonly<Record<FreezeKind, Map<string, Freeze>>> = {
    data: new Map(),
    render: new Map(),
  };

  add(streamKey: string, duration: number, kind: FreezeKind): void {
    const freeze = this.get(streamKey, kind);
    if (freeze) freeze.duration += duration;
    else this.freezes[kind].set(streamKey, { duration });
  }

  /** Without a kind, the one that counts in this browser: some don't tell of all data that are missing. */
  get(streamKey: string, kind?: FreezeKind): Freeze | undefined {
    if (kind) return this.freezes[kind].get(streamKey);

    const data = this.freezes.data.get(streamKey);
    const render = this.freezes.render.get(streamKey);
    const isDataUncertain = environment.IS_SAFARI || environment.IS_FIREFOX;
    const isRenderLonger = data && render && render.duration > data.duration;
    return isDataUncertain && isRenderLonger ? render : data;
  }

  clear(): void {
    this.freezes.data.clear();
    this.freezes.render.clear();
  }
}
