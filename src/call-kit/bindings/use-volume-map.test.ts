/*
 * Follows one person's volume through the store, the map and an effect that reads only that
 * person's entry, and records each value the effect sees.
 */
import { effectScope, nextTick, watchEffect } from "vue";
import { expect, test } from "vitest";

import { CallStore } from "../store/call-store.ts";
import { createUserInfo } from "../store/call-user-info.ts";
import { useVolumeMap } from "./use-volume-map.ts";

test("a new volume is told to those who show that person, and stays when the microphone goes off", async () => {
  const store = CallStore.getInstance();
  const report = (ben: number, eve: number, isAudioAvailable = true) => {
    const users = Object.entries({ ben, eve }).map(([userId, volume]) => ({
      ...createUserInfo(userId),
      isAudioAvailable,
      volume,
    }));
    store.update("call", "remoteUserInfoList", users);
    return nextTick();
  };
  const shown: unknown[] = [];
  const scope = effectScope();
  scope.run(() => {
    const volumes = useVolumeMap();
    watchEffect(() => shown.push(volumes.get("ben")));
    expect(volumes.size).toBe(0);
  });

  await report(10, 0);
  await report(10, 30);
  // Ben's 0 comes with his audio off, so the map keeps 10 and the effect does not run.
  await report(0, 0, false);
  await report(20, 30);
  scope.stop();
  // The stopped scope has ended the watcher and the effect, so 30 is not recorded.
  await report(30, 30);
  expect(shown).toEqual([undefined, 10, 20]);
});
