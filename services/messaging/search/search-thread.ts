/** Runs in a thread of its own, so that nobody waits while messages are taken into the index. */
import { parentPort, workerData } from "node:worker_threads";
import { IndexUpkeep, type IndexPaths } from "./index-upkeep.ts";
import type { IndexCommand } from "./message-index.ts";

const upkeep = new IndexUpkeep(workerData as IndexPaths, (news) => parentPort!.postMessage(news));
parentPort!.on("message", (command: IndexCommand) => {
  if (command === "renew") {
    upkeep.renew();
    return;
  }
  upkeep.stop();
  parentPort!.close();
});
