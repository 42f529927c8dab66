/*
 * Turns the situation of a call into the buttons of its panel with their places on a grid. The
 * tables hold rows of slots by platform, kind of call, media and state; placeButtons finds the
 * rows for the situation, adapts each one and divides its width evenly among the slots. What the
 * host has customised, the blur button and hidden buttons are worked in on the way. The tables are
 * shared by all calls of placeButtons, so the steps make new rows and never change the ones they
 * get.
 */
import type { CSSProperties } from "vue";

import { CallMediaType, CallRole, CallStatus } from "../constants.ts";
import type { CustomUIConfig } from "../store/call-state.ts";

export type PanelButton =
  | "microphone"
  | "speaker"
  | "camera"
  | "switchCamera"
  | "virtualBackground"
  | "inviteUser"
  | "hangup"
  | "accept"
  | "reject";

/** A place in a row. Without a name it stays empty. */
interface Slot {
  readonly name?: PanelButton;
  readonly customStyle?: CSSProperties;
}
type Row = readonly Slot[];

type CallKind = "singleCall" | "groupCall";
type Media = "video" | "audio";
/** "accept" is the call that rings here; in the "close_" states the panel is folded. */
type PanelState = "calling" | "accept" | "connected" | "close_calling" | "close_connected";
/**
 * A state may be missing, and findRows then yields no rows. The table for PCs has no "close_"
 * states.
 */
type RowsByState = { readonly [State in PanelState]?: readonly Row[] };
type ButtonLayout = Readonly<Record<CallKind, Readonly<Record<Media, RowsByState>>>>;

export interface PanelSituation {
  readonly platform: "pc" | "mobile";
  /** A phone that lies on its side has no height for a second row. */
  readonly isOnSide: boolean;
  readonly callStatus: CallStatus;
  readonly callRole: CallRole;
  readonly callType: CallMediaType;
  readonly isGroupCall: boolean;
  /** Only members of a chat group can be invited into the call. */
  readonly isInChatGroup: boolean;
  readonly isFolded: boolean;
  readonly isVideoOn: boolean;
  /** Whether the button that blurs the background is offered. Phones never have it. */
  readonly isBlurOffered: boolean;
  readonly customButtons: CustomUIConfig["button"];
}

/** Where a button stands, in units of a grid that is 12 units wide and high. */
export interface ButtonPlace {
  readonly i: PanelButton;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
  readonly customStyle?: CSSProperties;
  /**
   * A button with show set to false still has its place, so that its neighbours do not move.
   */
  readonly customProps: { readonly show: boolean };
}

const GRID_UNITS = 12;
const PLACE_HEIGHT = 3;

const start: CSSProperties = { justifyContent: "flex-start" };
const center: CSSProperties = { justifyContent: "center" };
const end: CSSProperties = { justifyContent: "flex-end" };
const lower: CSSProperties = { paddingTop: "max(6vh, 40px)" };
/**
 * Takes its share of the row's width but yields no button.
 */
const empty: Slot = {};

const pcButtonLayout: ButtonLayout = {
  singleCall: {
    video: {
      calling: [slots("camera", "microphone", "hangup")],
      accept: [slots("camera", "reject", "accept")],
      connected: [slots("camera", "microphone", "speaker", "hangup")],
    },
    audio: {
      calling: [slots("microphone", "hangup")],
      accept: [slots("reject", "accept")],
      connected: [slots("microphone", "speaker", "hangup")],
    },
  },
  groupCall: {
    video: {
      calling: [slots("camera", "microphone", "inviteUser", "hangup")],
      accept: [slots("reject", "accept")],
      connected: [slots("camera", "microphone", "speaker", "inviteUser", "hangup")],
    },
    audio: {
      calling: [slots("camera", "microphone", "hangup")],
      accept: [slots("reject", "accept")],
      connected: [slots("camera", "microphone", "speaker", "inviteUser", "hangup")],
    },
  },
};

const devicesOnPhones: Row = [slot("microphone", start), slot("speaker"), slot("camera", end)];
/**
 * The empty first row pushes the buttons into the second, where their y is above 0.
 */
const ringingOnPhones: RowsByState = {
  calling: [[], [empty, slot("hangup"), empty]],
  accept: [[], [slot("reject", end), empty, slot("accept", start)]],
};
const groupCallOnPhones: RowsByState = {
  calling: [devicesOnPhones, [empty, slot("hangup", lower), empty]],
  accept: [[], slots("reject", "accept")],
  connected: [devicesOnPhones, [empty, slot("hangup", lower), empty]],
  close_calling: [slots("microphone", "speaker", "camera", "hangup")],
  close_connected: [slots("microphone", "speaker", "camera", "hangup")],
};

const mobileButtonLayout: ButtonLayout = {
  singleCall: {
    video: {
      ...ringingOnPhones,
      connected: [
        devicesOnPhones,
        [empty, slot("hangup", lower), slot("switchCamera", { ...center, ...lower })],
      ],
    },
    audio: {
      ...ringingOnPhones,
      connected: [[], [slot("microphone", start), slot("hangup"), slot("speaker", end)]],
    },
  },
  groupCall: { video: groupCallOnPhones, audio: groupCallOnPhones },
};

const buttonLayoutTables = { pc: pcButtonLayout, mobile: mobileButtonLayout };

/** Which buttons the call offers at present, and where. */
export function placeButtons(situation: PanelSituation): ButtonPlace[] {
  // Rows are adjusted before the width is worked out, so the slots that remain fill the row: four
  // buttons are 3 units wide each, and 4 once one of them is dropped. As y is the row's index
  // times that width, the second row begins at 4 with three slots and at 6 with two. An empty row
  // has no slot that could use its infinite width.
  return findRows(situation).flatMap((row, rowIndex) => {
    const places = adjustRow(row, rowIndex === 0, situation);
    const width = GRID_UNITS / places.length;
    // The index also counts empty slots, which keeps the gaps, while the empty list drops them
    // from the result.
    return places.flatMap(({ name, customStyle }, index) =>
      name
        ? {
            i: name,
            x: index * width,
            y: rowIndex * width,
            w: width,
            h: PLACE_HEIGHT,
            customStyle,
            customProps: { show: !isHidden(name, situation) },
          }
        : [],
    );
  });
}

function findRows(situation: PanelSituation): readonly Row[] {
  const state = panelStateOf(situation);
  if (!state) return [];

  const kind = situation.isGroupCall ? "groupCall" : "singleCall";
  const media = situation.callType === CallMediaType.AUDIO ? "audio" : "video";
  const rows = buttonLayoutTables[situation.platform][kind][media][state] ?? [];
  if (!situation.isOnSide) return rows;

  // All rows become one. Empty slots and the styles of the slots are lost, so reject and accept on
  // a ringing phone stand side by side, 6 units wide each.
  return [slots(...rows.flat().flatMap(({ name }) => name ?? []))];
}

function panelStateOf(situation: PanelSituation): PanelState | undefined {
  const { callStatus, callRole, isFolded } = situation;
  if (callStatus === CallStatus.IDLE) return undefined;
  // Comes before the check for folding, so a call that rings here can be answered even while the
  // panel is folded.
  if (callStatus === CallStatus.CALLING && callRole !== CallRole.CALLER) return "accept";
  return isFolded ? `close_${callStatus}` : callStatus;
}

function adjustRow(row: Row, isFirst: boolean, situation: PanelSituation): Row {
  // The blur button goes in before the filter below, so that it can be hidden like the others.
  const places = hasBlurButton(row, situation) ? insertBlurButton(row) : row;
  if (!isFirst) return places;

  // The buttons that are left share the first row. In other rows they keep their places.
  const shown = places.filter(({ name }) => !name || !isHidden(name, situation));
  // Looks at the row from the table, since a button that the host has hidden is no longer among
  // those shown. The rest must still be centred, or slots aligned to the start or end would stand
  // unevenly.
  const isCustomised = row.some(({ name }) => name && name in situation.customButtons);
  if (!isCustomised) return shown;
  return shown.map((place) => ({ ...place, customStyle: { ...place.customStyle, ...center } }));
}

function hasBlurButton(row: Row, { platform, callType, isBlurOffered }: PanelSituation): boolean {
  if (!isBlurOffered || platform !== "pc" || callType === CallMediaType.AUDIO) return false;
  // Only rows with a camera button get it, so a group call that rings here does not.
  return row.some(({ name }) => name === "camera");
}

/** It stands before the buttons that end the call. */
function insertBlurButton(row: Row): Row {
  // Each PC row with a camera also has one of these two, so the index is found; -1 would put the
  // button before the last one.
  const index = row.findIndex(({ name }) => name === "hangup" || name === "reject");
  return row.toSpliced(index, 0, slot("virtualBackground"));
}

function isHidden(name: PanelButton, situation: PanelSituation): boolean {
  const { callStatus, isVideoOn, isInChatGroup, customButtons } = situation;
  const buttons: Partial<Record<PanelButton, { readonly show?: boolean }>> = customButtons;
  // The host can hide a button this way but cannot force one to show: with show set to true the
  // rules below still apply.
  if (buttons[name]?.show === false) return true;
  if (name === "inviteUser") return !isInChatGroup;

  const needsVideo = name === "switchCamera" || name === "virtualBackground";
  // Before the call is connected, a camera that is off does not hide these buttons.
  return needsVideo && callStatus === CallStatus.CONNECTED && !isVideoOn;
}

function slots(...names: PanelButton[]): Row {
  // Passing slot straight to map would hand it the index as its style.
  return names.map((name) => slot(name));
}

function slot(name: PanelButton, customStyle?: CSSProperties): Slot {
  return { name, customStyle };
}
