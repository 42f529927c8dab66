/*
 * Collects the robots in one read-only list, which holds the guide.
 */
import { guide } from "./guide/guide.ts";
import type { Robot } from "./robot.ts";

export const allRobots: readonly Robot[] = [guide];
