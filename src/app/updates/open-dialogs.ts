import { QEPStore } from "#chat-engine";

/** Whether somebody is choosing friends or creating a group: a reload would throw the choice away. */
export function isDialogOpen(): boolean {
  const store = QEPStore.getInstance();
  return (
    Boolean(store.getData("custom", "isShowSelectFriendComponent")) ||
    Boolean(store.getData("group", "isShowCreateComponent"))
  );
}
