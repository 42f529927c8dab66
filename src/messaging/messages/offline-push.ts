/*
 * Turns the push options of a message into the record with a general part, an ApnsInfo and an
 * AndroidInfo. createOfflinePushInfo is the entry: it returns a copy of the defaults when there
 * are no usable options and otherwise has one helper build each platform's part. Platform fields
 * that the helpers do not treat specially pass through under their own names.
 */
import { isPlainObject } from "../core/utils/value-kinds.ts";

interface ApnsOptions {
  readonly sound?: string;
  readonly ignoreIOSBadge?: boolean;
  readonly disableVoipPush?: boolean;
  readonly enableIOSBackgroundNotification?: boolean;
  readonly interruptionLevel?: string;
  readonly [field: string]: unknown;
}

interface AndroidOptions {
  readonly sound?: string;
  readonly OPPOChannelID?: string;
  readonly FCMChannelID?: string;
  readonly HonorImportance?: string;
  readonly MeizuNotifyType?: number;
  readonly [field: string]: unknown;
}

/** How a message is announced to receivers whose app is closed. */
export interface OfflinePushOptions {
  readonly disablePush?: boolean;
  readonly title?: string;
  readonly description?: string;
  readonly extension?: string;
  readonly ignoreIOSBadge?: boolean;
  readonly disableVoipPush?: boolean;
  readonly androidOPPOChannelID?: string;
  readonly apnsInfo?: ApnsOptions;
  readonly androidInfo?: AndroidOptions;
}

/**
 * Any other level, or none, is replaced by "active".
 */
const INTERRUPTION_LEVELS: readonly unknown[] = ["passive", "active", "time-sensitive", "critical"];
/**
 * Other values here, and in the list below, are sent as undefined instead of being passed on.
 */
const HONOR_IMPORTANCES: readonly unknown[] = ["LOW", "NORMAL"];
const MEIZU_NOTIFY_TYPES: readonly unknown[] = [0, 1];

const DEFAULT_PUSH_INFO = {
  PushFlag: 0,
  Title: "",
  Desc: "",
  Ext: "",
  ApnsInfo: {
    Sound: "",
    BadgeMode: 0,
    Image: "",
    InterruptionLevel: "active",
    ContentAvailable: 0,
  },
  AndroidInfo: {
    Sound: "",
    XiaoMiChannelID: "",
    OPPOChannelID: "",
    GoogleChannelID: "",
    VIVOClassification: 1,
    VIVOCategory: "",
    HuaWeiCategory: "",
    OPPOCategory: "",
    HuaWeiImage: "",
    HonorImage: "",
    GoogleImage: "",
    HonorImportance: "",
  },
};

export function createOfflinePushInfo(options?: OfflinePushOptions): object {
  // The clone gives each caller its own nested objects, so changing one result cannot alter the
  // shared defaults.
  if (!isPlainObject(options)) return structuredClone(DEFAULT_PUSH_INFO);

  const { disablePush, title, description, extension } = options as OfflinePushOptions;
  return {
    PushFlag: disablePush === true ? 1 : 0,
    Title: title || "",
    Desc: description || "",
    Ext: extension || "",
    ApnsInfo: createApnsPushInfo(options as OfflinePushOptions),
    AndroidInfo: createAndroidPushInfo(options as OfflinePushOptions),
  };
}

/**
 * The general disableVoipPush counts only where apnsInfo leaves its own undefined, so a false
 * there beats a general true. For the badge, a true in either place is enough.
 */
export function createApnsPushInfo(options: OfflinePushOptions): object {
  const {
    ignoreIOSBadge,
    disableVoipPush = options.disableVoipPush,
    enableIOSBackgroundNotification,
    interruptionLevel,
    ...otherFields
  } = options.apnsInfo ?? {};
  // The unknown fields come first, so that the computed ones below override equal names.
  // IsVoipPush stays undefined when nobody has set the option; false becomes 1 and true becomes 0.
  return {
    ...otherFields,
    interruptionLevel: INTERRUPTION_LEVELS.includes(interruptionLevel)
      ? interruptionLevel
      : "active",
    BadgeMode: ignoreIOSBadge === true || options.ignoreIOSBadge === true ? 1 : 0,
    IsVoipPush: disableVoipPush === undefined ? undefined : Number(disableVoipPush === false),
    ContentAvailable: enableIOSBackgroundNotification === true ? 1 : 0,
  };
}

/**
 * A channel ID in androidInfo goes before the general one, and an empty text counts as not given.
 * FCMChannelID leaves under the name GoogleChannelID.
 */
export function createAndroidPushInfo(options: OfflinePushOptions): object {
  const { sound, FCMChannelID, OPPOChannelID, HonorImportance, MeizuNotifyType, ...otherFields } =
    options.androidInfo ?? {};
  return {
    ...otherFields,
    Sound: getAndroidSoundName(sound || ""),
    OPPOChannelID: OPPOChannelID || options.androidOPPOChannelID || "",
    GoogleChannelID: FCMChannelID || "",
    HonorImportance: HONOR_IMPORTANCES.includes(HonorImportance) ? HonorImportance : undefined,
    MeizuNotifyType: MEIZU_NOTIFY_TYPES.includes(MeizuNotifyType) ? MeizuNotifyType : undefined,
  };
}

/** Android names its sounds without the file's ending. */
export function getAndroidSoundName(fileName: string): string {
  // Only the last dot counts: in "alert.ring.wav" it is at index 10, which leaves "alert.ring". A
  // name without a dot stays whole.
  const end = fileName.lastIndexOf(".");
  return end === -1 ? fileName : fileName.slice(0, end);
}
