/*
 * Works out the size, colours, icon and label of a call button. A table, built once when the
 * module loads, holds the looks of each button by its state, with the differences between PCs and
 * phones already settled. useButtonConfig picks an entry and then adapts it to the folded panel
 * or, on phones, to the rules for labels. It reads the call and the panel from the contexts of the
 * surrounding view, so it has to be called during the setup of a component inside that view.
 */
import { isPC } from "#common";
import { computed, type ComputedRef, type CSSProperties } from "vue";

import {
  acceptIcon,
  cameraOffIcon,
  cameraOnIcon,
  fullScreenIcon,
  hangUpIcon,
  inviteIcon,
  inviteOnPhonesIcon,
  microphoneOffIcon,
  microphoneOnIcon,
  minimizeIcon,
  minimizeOnPhonesIcon,
  panelCollapseIcon,
  panelExpandIcon,
  speakerOffIcon,
  speakerOnIcon,
  switchCameraIcon,
  virtualBackgroundIcon,
  virtualBackgroundOnIcon,
} from "../assets/icons/buttons.ts";
import { useButtonPanelState, useCallInfo } from "../bindings/view-contexts.ts";
import { CallMediaType, CallRole, CallStatus } from "../constants.ts";
import type { PanelButton } from "./layouts.ts";

export type ButtonName = PanelButton | "fullScreen" | "minimize" | "toggleButtonPanel";
/** At rest or on; off; busy; not to be used at present. */
export type ButtonConfigKey = "basicConfig" | "closedConfig" | "loadingConfig" | "disableConfig";

export interface ButtonConfig {
  readonly width?: string;
  readonly height?: string;
  readonly shape?: "circle" | "round";
  readonly iconSize?: number;
  readonly iconSrc?: string;
  /** Of the button's ground. */
  readonly color?: string;
  /** Whether the label under the button is shown. */
  readonly showText?: boolean;
  readonly textColor?: string;
  readonly textSize?: string;
  readonly textStyle?: CSSProperties;
  readonly loadingWidth?: string;
  readonly loadingHeight?: string;
  readonly buttonStyle?: CSSProperties;
}

/**
 * A button lists only the states that it has a look for; useButtonConfig answers any other with an
 * empty object.
 */
type ButtonConfigs = { readonly [Key in ButtonConfigKey]?: ButtonConfig };

const GREEN = "var(--color-call-accept)";
const RED = "var(--color-call-end)";
const WHITE = "var(--color-call-on)";
const DIM = "var(--color-call-off)";

/** Large letters get no larger than lets the words of neighbours stand apart, upright and on the side. */
const TEXT_SIZE_ON_PHONES = "min(0.75rem, 5vw - 5px, 4vh)";

const baseButtonStyle: ButtonConfig = {
  width: isPC ? "40px" : "60px",
  height: isPC ? "40px" : "60px",
  shape: "circle",
  iconSize: isPC ? 20 : 30,
  showText: true,
  textColor: "var(--color-call-text)",
  textSize: isPC ? "0.75rem" : TEXT_SIZE_ON_PHONES,
  textStyle: { marginTop: "5px" },
  loadingWidth: isPC ? "20px" : "30px",
  loadingHeight: isPC ? "20px" : "30px",
};

/** The buttons that stay when the panel is folded. */
const COLLAPSED_BUTTONS: ReadonlySet<ButtonName> = new Set([
  "microphone",
  "speaker",
  "camera",
  "hangup",
]);
/**
 * Laid over a button's own look, so it changes the size and the label while colour, icon and shape
 * stay.
 */
const collapsedButtonStyle: ButtonConfig = {
  width: "40px",
  height: "40px",
  iconSize: 20,
  showText: false,
  loadingWidth: "20px",
  loadingHeight: "20px",
};

const pressedByFingers: ButtonConfig = { width: "44px", height: "44px" };

/**
 * A loadingConfig has no icon. For virtualBackground the colours run the other way round from the
 * camera: basicConfig is dim, and closedConfig is white with the icon for on.
 */
const baseButtonConfigs: Readonly<Record<ButtonName, ButtonConfigs>> = {
  accept: { basicConfig: look(GREEN, acceptIcon), loadingConfig: look(GREEN) },
  hangup: { basicConfig: look(RED, hangUpIcon) },
  reject: { basicConfig: look(RED, hangUpIcon) },
  camera: {
    basicConfig: look(WHITE, cameraOnIcon),
    closedConfig: look(DIM, cameraOffIcon),
    loadingConfig: look(DIM),
  },
  microphone: {
    basicConfig: look(WHITE, microphoneOnIcon),
    closedConfig: look(DIM, microphoneOffIcon),
  },
  speaker: {
    basicConfig: look(WHITE, speakerOnIcon),
    closedConfig: look(DIM, speakerOffIcon),
  },
  switchCamera: {
    basicConfig: look("transparent", switchCameraIcon),
    disableConfig: { ...look("transparent", switchCameraIcon), buttonStyle: { opacity: 0.6 } },
  },
  virtualBackground: {
    basicConfig: look(DIM, virtualBackgroundIcon),
    closedConfig: look(WHITE, virtualBackgroundOnIcon),
    loadingConfig: look(DIM),
    disableConfig: { ...look(DIM, virtualBackgroundIcon), buttonStyle: { opacity: 0.6 } },
  },
  inviteUser: {
    basicConfig: isPC
      ? look(DIM, inviteIcon)
      : {
          ...look("", inviteOnPhonesIcon),
          ...pressedByFingers,
          shape: undefined,
          iconSize: 24,
          showText: false,
        },
  },
  fullScreen: { basicConfig: { iconSize: 20, iconSrc: fullScreenIcon } },
  minimize: {
    basicConfig: isPC
      ? { iconSize: 20, iconSrc: minimizeIcon }
      : { ...pressedByFingers, iconSize: 24, iconSrc: minimizeOnPhonesIcon },
  },
  toggleButtonPanel: {
    basicConfig: {
      color: "transparent",
      width: "40px",
      height: "40px",
      shape: "circle",
      iconSize: 40,
      iconSrc: panelCollapseIcon,
    },
  },
};

/**
 * Differs from the table's entry in the icon only, so the button keeps its size when the panel
 * folds.
 */
const expandButtonConfig = {
  ...baseButtonConfigs.toggleButtonPanel.basicConfig,
  iconSrc: panelExpandIcon,
};

/** On phones these mostly speak for themselves. */
const UNLABELLED_ON_PHONES: ReadonlySet<ButtonName> = new Set([
  "hangup",
  "accept",
  "reject",
  "switchCamera",
]);

/** How a button looks at present. It follows the call, the panel and the state of the button. */
export function useButtonConfig(
  name: ButtonName,
  configKey: () => ButtonConfigKey,
): ComputedRef<ButtonConfig> {
  // These stay refs and are read inside the computed value below. Reading them here would fix the
  // look at what the call was during setup.
  const { callStatus, callRole, callType, isGroupCall } = useCallInfo();
  const panelStatus = useButtonPanelState();

  // The key comes from a function for the same reason: calling it in here lets a change of the
  // button's state bring a new look.
  return computed(() => {
    const config = baseButtonConfigs[name][configKey()] ?? {};
    // Folding goes first, as the collapsed style hides the label anyway. Buttons that are not in
    // the set fall through to the rule for labels.
    if (panelStatus.value === "close") {
      if (name === "toggleButtonPanel") return expandButtonConfig;
      if (COLLAPSED_BUTTONS.has(name)) return { ...config, ...collapsedButtonStyle };
    }
    // This can only take a label away. inviteUser on phones counts as labelled here, yet its own
    // entry in the table hides the text.
    return isPC || isLabelledOnPhones() ? config : { ...config, showText: false };
  });

  // For hangup in a call between two people, the label shows throughout a voice call, and in a
  // video call only while the user's own call is ringing. Once the video call is connected it
  // goes, and in a group call it is not shown at all.
  function isLabelledOnPhones(): boolean {
    if (!UNLABELLED_ON_PHONES.has(name)) return true;
    if (isGroupCall.value) return false;

    const isOwnRinging =
      callStatus.value === CallStatus.CALLING && callRole.value === CallRole.CALLER;
    return callType.value === CallMediaType.AUDIO || isOwnRinging;
  }
}

function look(color: string, iconSrc?: string): ButtonConfig {
  // The colour and icon come after the shared style. Without an icon, iconSrc is undefined, which
  // the loading looks rely on.
  return { ...baseButtonStyle, color, iconSrc };
}
