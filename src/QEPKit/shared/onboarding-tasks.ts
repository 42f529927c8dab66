import { QEPStore, type StoreState } from "#chat-engine";

export type OnboardingTask = keyof StoreState["application"]["tasks"];

/** Notes that the user has done one of the first-steps tasks. */
export function markTaskDone(task: OnboardingTask): void {
  const store = QEPStore.getInstance();
  const tasks = store.getData("application", "tasks");
  if (tasks?.[task] !== false) return;

  tasks[task] = true;
  store.update("application", "tasks", tasks);
}
