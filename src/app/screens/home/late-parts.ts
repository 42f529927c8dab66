import { loadLateOperations } from "#chat-engine";
import { isPC, loadLateParts } from "#QEPKit";

import { fetchAtRest } from "./fetch-at-rest.ts";

/** Whoever has lost the network must still get to the log-out, so the small menu that has it comes first. */
export function fetchLateParts(): void {
  const parts: (() => Promise<unknown>)[] = [
    () => (isPC ? import("../profile/SettingMenu.vue") : import("../profile/SettingList.vue")),
    // The lists are long, and themselves late. An array that grows while it is walked goes on with what was added.
    async () => parts.push(...(await loadLateParts()).lateParts),
    async () => parts.push(...(await loadLateOperations()).lateOperations, ...rareParts),
  ];
  void fetchAtRest(parts);
}

const rareParts = [
  () => import("../profile/EditProfile.vue"),
  () => import("../about/AboutBox.vue"),
];
