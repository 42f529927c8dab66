/*
 * Pairs the reactive state of one device with the media calls that change it. The kind is examined
 * once, when the composable runs, and selects a state getter and two actions that createSwitch
 * joins. Nothing here writes the state: a toggle asks the media service, and isOn follows when the
 * shared call or user data changes.
 */
import { computed, type ComputedRef } from "vue";

import { useCallInfo, useUserInfoExcludeVolume } from "../bindings/view-contexts.ts";
import { CallDeviceType, LOCAL_VIDEO } from "../constants.ts";
import type { CallMedia } from "../service/call-media.ts";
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
        (media) => media.openCamera(LOCAL_VIDEO),
        (media) => media.closeCamera(),
      );
    case CallDeviceType.MICROPHONE:
      return createSwitch(
        () => localUser.value.isAudioAvailable,
        (media) => media.openMicrophone(),
        (media) => media.closeMicrophone(),
      );
    case CallDeviceType.SPEAKER:
      // The shared flag means muted, so it is negated: isMuteSpeaker false gives isOn true, and
      // the next toggle mutes.
      return createSwitch(
        () => !isMuteSpeaker.value,
        (media) => media.unMuteSpeaker(),
        (media) => media.muteSpeaker(),
      );
  }
}

function createSwitch(
  readState: () => boolean,
  turnOn: (media: CallMedia) => Promise<void>,
  turnOff: (media: CallMedia) => Promise<void>,
): DeviceSwitch {
  const isOn = computed(readState);
  // Both the state and the service are read at the press, not at setup.
  return { isOn, toggle: () => (isOn.value ? turnOff : turnOn)(CallService.getInstance().media) };
}
