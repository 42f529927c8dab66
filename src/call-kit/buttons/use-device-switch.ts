import { computed, type ComputedRef } from "vue";

import { useCallInfo, useUserInfoExcludeVolume } from "../bindings/view-contexts.ts";
import { CallDeviceType, LOCAL_VIDEO } from "../constants.ts";
import { CallService } from "../service/call-service.ts";

interface DeviceSwitch {
  readonly isOn: ComputedRef<boolean>;
  toggle(): Promise<void>;
}

/** Switches the user's own camera, microphone or speaker on and off. */
export function useDeviceSwitch(kind: CallDeviceType): DeviceSwitch {
  const { isMuteSpeaker } = useCallInfo();
  const { localUserInfoExcludeVolume: localUser } = useUserInfoExcludeVolume();

  switch (kind) {
    case CallDeviceType.CAMERA:
      return createSwitch(
        () => localUser.value.isVideoAvailable,
        (service) => service.openCamera(LOCAL_VIDEO),
        (service) => service.closeCamera(),
      );
    case CallDeviceType.MICROPHONE:
      return createSwitch(
        () => localUser.value.isAudioAvailable,
        (service) => service.openMicrophone(),
        (service) => service.closeMicrophone(),
      );
    case CallDeviceType.SPEAKER:
      return createSwitch(
        () => !isMuteSpeaker.value,
        (service) => service.unMuteSpeaker(),
        (service) => service.muteSpeaker(),
      );
  }
}

function createSwitch(
  readState: () => boolean,
  turnOn: (service: CallService) => Promise<void>,
  turnOff: (service: CallService) => Promise<void>,
): DeviceSwitch {
  const isOn = computed(readState);
  return { isOn, toggle: () => (isOn.value ? turnOff : turnOn)(CallService.getInstance()) };
}
