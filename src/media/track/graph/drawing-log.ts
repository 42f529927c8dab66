import { TIMER_TYPE } from "../../base/enums.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { TaskTimer } from "../../base/task-timer.ts";
import type { CameraGraph } from "./camera-graph.ts";

const INTERVAL_MS = 2000;

/** Tells how fast pictures are drawn, for as long as they are. Answers what ends it earlier. */
export function logDrawing(
  log: ScopedLogger,
  graph: Pick<CameraGraph, "isAvailable" | "getInfo">,
  delay = INTERVAL_MS,
): () => void {
  const tell = () => {
    if (graph.isAvailable) log.debug("drawing", graph.getInfo());
    else end();
  };
  const taskId = TaskTimer.run(TIMER_TYPE.INTERVAL, tell, { delay });
  const end = () => TaskTimer.clearTask(taskId);
  return end;
}
