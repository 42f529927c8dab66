import { shallowReactive, watch } from "vue";

import { useCallStore } from "./use-call-store.ts";

/**
 * How loudly people speak, by user ID. Whoever asks for one person is told of that person's changes only.
 * Those who are muted keep their last volume.
 */
export function useVolumeMap(): ReadonlyMap<string, number> {
  const { localUserInfo, remoteUserInfoList } = useCallStore("localUserInfo", "remoteUserInfoList");
  const volumes = shallowReactive(new Map<string, number>());

  watch(
    [localUserInfo, remoteUserInfoList],
    () => {
      for (const user of [localUserInfo.value, ...remoteUserInfoList.value]) {
        if (user.isAudioAvailable) volumes.set(user.userId, user.volume ?? 0);
      }
    },
    { immediate: true },
  );
  return volumes;
}
