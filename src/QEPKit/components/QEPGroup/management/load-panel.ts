/** Only who looks after a group needs the panel. */
export const loadManageGroupPanel = () => import("./ManageGroupPanel.vue");
