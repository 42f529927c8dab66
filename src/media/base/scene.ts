import type { ValueOf } from "../protocol/index.ts";

export const Scene = { RTC: "rtc", LIVE: "live" } as const;
export type Scene = ValueOf<typeof Scene>;
