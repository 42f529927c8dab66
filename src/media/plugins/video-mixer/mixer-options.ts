/*
 * Defines what a caller can ask of the video mixer and the rules that refuse what can't be mixed.
 * The rules are plain data for a validator to walk; where a type and a range don't suffice, a
 * check function throws an RtcError itself. Start and update share one table of property rules,
 * but start also demands a canvas and runs a check of its own. The rule for a list of sources
 * comes from one helper, which adds the id and layout that all sources have in common.
 */
import type { ParameterRule } from "../../client/calls/argument-check.ts";
import { viewRule } from "../../client/calls/argument-rules.ts";
import { ErrorCode, ErrorCodeDictionary } from "../../base/errors/error-codes.ts";
import { RtcError } from "../../base/errors/public-error.ts";
import { environment } from "../../base/platform/environment.ts";
import { isScreenCaptureApiAvailable } from "../../base/platform/features.ts";
import type { VideoProfile } from "../../base/profiles.ts";
import { getValueType } from "../../base/value-types.ts";
import type { View } from "../../base/views.ts";
import type { MixLayout } from "../../track/graph/mix-node.ts";

export interface MixItem {
  /** Chosen by the caller, and unique among the sources of its kind. */
  id: string;
  layout: MixLayout;
}

/** A profile by its name, or what is special about it. */
type Profile = string | Partial<VideoProfile>;

export interface CameraItem extends MixItem {
  /**
   * Wins over videoTrack: when both are given, the device is captured and the track is ignored.
   */
  cameraId?: string;
  /** Is shown in place of a captured camera. */
  videoTrack?: MediaStreamTrack;
  profile?: Profile;
}

export interface ScreenItem extends MixItem {
  /**
   * Like the two fields below, it is read when the screen is added; a later update under the same
   * id changes nothing but the layout.
   */
  profile?: Profile;
  captureElement?: HTMLElement;
  preferDisplaySurface?: string;
}

export interface TextItem extends MixItem {
  content: string;
  font?: string;
  color?: string;
}

export interface FileItem extends MixItem {
  url: string;
}

export interface MixItems {
  camera: CameraItem;
  screen: ScreenItem;
  text: TextItem;
  image: FileItem;
  video: FileItem;
}

/** Each list that is given is the whole one of its kind: what it lacks goes. */
export type MixLists = { [Kind in keyof MixItems]?: MixItems[Kind][] };

export interface MixerOptions extends MixLists {
  /** Shows the mix to the user; null ends that. */
  view?: View | null;
  /**
   * Optional here because an update may leave the canvas as it is; the rule for a start makes it
   * required.
   */
  canvasInfo?: { width: number; height: number; canvasColor?: string; frameRate?: number };
}

export interface StartMixerOptions extends MixerOptions {
  /** Hears that the user has stopped sharing a screen. */
  onScreenShareStop?(id: string): void;
}

const MAX_SIDE = 3840;
/**
 * 8,294,400 pixels. The side limit alone would let 3840 by 3840 through, so the area is checked as
 * well.
 */
const MAX_PIXELS = 3840 * 2160;
const MAX_FRAME_RATE = 60;
const FILL_MODES = ["contain", "cover", "fill"];
const ROTATIONS = [0, 90, 180, 270];

const text: ParameterRule = { type: "string" };
const requiredText: ParameterRule = { type: "string", required: true };
const number: ParameterRule = { type: "number" };
const requiredNumber: ParameterRule = { type: "number", required: true };
const flag: ParameterRule = { type: "boolean" };
/**
 * Shared by the canvas and the layout of a source, so neither can have a width or height of 0 or
 * above 3840.
 */
const side: ParameterRule = { ...requiredNumber, notLessThanZero: true, min: 1, max: MAX_SIDE };
/** Whatever a canvas fills with. */
const color: ParameterRule = {
  type: ["string", globalThis.CanvasGradient, globalThis.CanvasPattern],
};
/**
 * A name is checked for being a string and no more; one that isn't known is passed over when the
 * source is set up.
 */
const profile: ParameterRule = {
  type: ["string", "object"],
  properties: { width: number, height: number, frameRate: number, bitrate: number },
};

const layout: ParameterRule = {
  type: "object",
  required: true,
  properties: {
    x: requiredNumber,
    y: requiredNumber,
    width: side,
    height: side,
    zIndex: requiredNumber,
    fillMode: text,
    mirror: flag,
    rotation: number,
    hidden: flag,
  },
  // The type rules above can't express a fixed choice, so fillMode and rotation are checked again
  // here.
  validate: (value) => checkLayout(value as MixLayout),
};

/**
 * Keyed by the options type, so the compiler asks for a rule as soon as an option is added. The
 * DOM classes are read from globalThis: where one doesn't exist that gives undefined, while a bare
 * name would throw as soon as the module loads.
 */
const properties: Record<keyof MixerOptions, ParameterRule> = {
  view: viewRule,
  canvasInfo: {
    type: "object",
    properties: {
      canvasColor: color,
      width: side,
      height: side,
      frameRate: { ...number, notLessThanZero: true, min: 1, max: MAX_FRAME_RATE },
    },
    validate: (value) => checkArea(value as MixerOptions["canvasInfo"]),
  },
  camera: listOf({
    cameraId: text,
    videoTrack: { instanceOf: globalThis.MediaStreamTrack },
    profile,
  }),
  screen: listOf(
    {
      profile,
      captureElement: { type: [globalThis.HTMLElement] },
      preferDisplaySurface: text,
    },
    checkScreenCapture,
  ),
  text: listOf({ content: requiredText, font: text, color }),
  image: listOf({ url: requiredText }),
  video: listOf({ url: requiredText }),
};

/**
 * For a start, canvasInfo is copied with `required` added, so that the shared rule stays optional
 * for an update. An update or a stop may come without any argument.
 */
export const mixerRules: Record<"start" | "update" | "stop", ParameterRule> = {
  start: {
    name: "VideoMixerOptions",
    type: "object",
    required: true,
    properties: { ...properties, canvasInfo: { ...properties.canvasInfo, required: true } },
    // The callback has no entry among the shared properties, so this is where its type is checked.
    validate: (value) => checkStart(value as StartMixerOptions),
  },
  update: { name: "VideoMixerOptions", type: "object", properties },
  stop: { name: "StopVideoMixerOptions" },
};

/**
 * `validate` is attached to the item rule, not to the array, so it judges a single source and not
 * the list as a whole.
 */
function listOf(
  details: Record<string, ParameterRule>,
  validate?: ParameterRule["validate"],
): ParameterRule {
  const item = { id: requiredText, ...details, layout };
  return { type: "array", arrayItem: { type: "object", properties: item, validate } };
}

/**
 * A missing rotation counts as 0 and a missing fillMode passes, so a layout need not name either.
 * A rotation of 270 passes, while 45 throws.
 */
function checkLayout({ fillMode, rotation = 0 }: MixLayout): void {
  if (fillMode && !FILL_MODES.includes(fillMode))
    throw createTypeError("The fillMode parameter must be 'contain', 'cover' or 'fill'");
  if (!ROTATIONS.includes(rotation))
    throw createTypeError("The rotation parameter must be 0, 90, 180 or 270");
}

/**
 * 3840 by 2160 is exactly 8,294,400 pixels and passes; 3000 by 3000 is 9,000,000 and throws,
 * though both its sides are in range. An absent canvas passes, because an update needs none.
 */
function checkArea(canvas: MixerOptions["canvasInfo"]): void {
  if (!canvas || canvas.width * canvas.height <= MAX_PIXELS) return;

  const message = "The mix resolution cannot be set higher than 3840 * 2160.";
  throw new RtcError({ code: ErrorCode.INVALID_PARAMETER, message });
}

/**
 * Belongs to the items of the screen list, so a mix without screens can be used where screen
 * capture isn't available.
 */
function checkScreenCapture(): void {
  if (isScreenCaptureApiAvailable()) return;

  const extraCode = ErrorCodeDictionary.NOT_SUPPORTED_SCREEN_SHARE;
  throw new RtcError({ code: ErrorCode.ENV_NOT_SUPPORTED, extraCode });
}

/**
 * The device is checked before the callback, so on a mobile device the error speaks of the
 * platform even when the callback is wrong too. Update has no such check of its own.
 */
function checkStart({ onScreenShareStop: value }: StartMixerOptions): void {
  if (environment.isMobileDevice) {
    const message = "VideoMixer is not supported on mobile devices currently";
    throw new RtcError({ code: ErrorCode.ENV_NOT_SUPPORTED, message });
  }
  if (value === undefined || typeof value === "function") return;

  throw new RtcError({
    code: ErrorCode.INVALID_PARAMETER,
    extraCode: ErrorCodeDictionary.INVALID_PARAMETER_TYPE,
    messageParams: {
      key: "onScreenShareStop",
      value: getValueType(value),
      rule: { type: "Function" },
    },
  });
}

/**
 * Keeps the errors for fillMode and rotation alike: the same codes, with a message that lists the
 * allowed values.
 */
function createTypeError(message: string): RtcError {
  const extraCode = ErrorCodeDictionary.INVALID_PARAMETER_TYPE;
  return new RtcError({ code: ErrorCode.INVALID_PARAMETER, extraCode, message });
}
