import { QEPStore } from "#chat-engine";

/** Notes that the user has done one of the first-steps tasks. */
export function markTaskDone(task: string): void {
  const store = QEPStore.getInstance();
  const tasks = store.getData("application", "tasks") as Record<string, boolean> | undefined;
  if (!tasks || !Object.hasOwn(tasks, task) || tasks[task]) return;

  tasks[task] = true;
  store.update("application", "tasks", tasks);
}
