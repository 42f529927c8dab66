/*
 * Builds the text of an error from its number, by default in English and Chinese. The number is
 * turned back into its name, the name picks a text maker in each wanted language, and the results
 * are joined into one message. The makers draw on small helpers that read the parameter's name,
 * its wanted types and the underlying error from the same params object. A language without a
 * maker for the error, or whose maker returns nothing, is left out.
 */
import { CallEngineErrorCode } from "./error-codes.ts";

/**
 * Everything is optional because an error uses only a few of these. A value that a text mentions
 * but the caller leaves out appears there as the word undefined.
 */
export interface MessageParams {
  readonly fnName?: string;
  readonly key?: string;
  readonly value?: unknown;
  readonly error?: unknown;
  /**
   * What the parameter had to meet. For a range error `values` is a list of the allowed values or
   * a text with a tilde such as "0~100"; any other form yields no text.
   */
  readonly rule?: {
    readonly name?: string;
    readonly type?: string | readonly string[];
    readonly values?: unknown;
  };
}

type Language = "en" | "zh-CN";
/**
 * Taken from the keys of the codes, so a maker under a name that has no code doesn't compile.
 */
type ErrorName = keyof typeof CallEngineErrorCode;
/** The texts of one error in one language. Without a text there is nothing to say. */
type TextMaker = (params: MessageParams) => string | undefined;

/** Where users read on. */
const helpAddresses = {
  initialisation: "/pages/calls.html#log-in",
  callStates: "/pages/calls.html#states",
  sending: "/pages/calls.html#sending",
  browsers: "/pages/calls.html#browsers",
};

/**
 * Partial, because a language may lack an error: UNKNOWN has an English maker only, so its message
 * is a single sentence.
 */
const TEXTS: Readonly<Record<Language, Partial<Record<ErrorName, TextMaker>>>> = {
  en: {
    // No full stop is written here, since describeError ends the sentence, either with the cause
    // or with a bare stop.
    UNKNOWN: (params) => `'${params.fnName}' throw unknown exception${describeError(params)}`,
    FAILURE_SWITCH_TO_AUDIO: () => "switch to audio call error.",
    NOT_MICROPHONE_LIST: (params) =>
      `NotFoundError, no microphone detected, please check your device and the configuration on '${params.fnName}'${describeError(params)}`,
    NOT_CAMERA_LIST: (params) =>
      `NotFoundError, no camera detected, please check your device and the configuration on '${params.fnName}'${describeError(params)}`,
    ERROR_PERMISSION_DENIED: (params) =>
      `NotAllowedError, you have disabled camera/microphone access, please allow the current application ${params.fnName} to use the camera/microphone. ${describeError(params)}`,
    ERROR_KOV_VERSION_OUTDATED: () =>
      "KOV SDK version is too old, Please upgrade version >= 2.21.2.",
    ERROR_INIT_FAIL: ({ fnName }) =>
      `${fnName}: init or login is not complete, this API needs to be used after init. To solve the problem, please go to: ${helpAddresses.initialisation}.`,
    ERROR_PARAM_INVALID: describeInvalidParameters,
    ERROR_REQUEST_REFUSED: ({ value }) =>
      `The API is not support in the current state. To solve the problem, please go to: ${helpAddresses.callStates}. customStatus: ${value}.`,
    ERROR_REQUEST_REPEATED: ({ fnName }) =>
      `you are already ${fnName}(), cannot repeated call '${fnName}'.`,
    ERROR_SCENE_NOT_SUPPORTED: ({ fnName }) =>
      `${fnName}: In the current call scene, this function is not supported.`,
    INVALID_PARAMETER_REQUIRED: (params) =>
      `'${nameOf(params)}' is a required param when calling ${params.fnName}(), received: ${params.value}.`,
    // The received type comes from typeof, so null and lists both read as object. A rule of
    // ["string", "number"] and a value of null give "must be type of string|number" and "received
    // type: object".
    INVALID_PARAMETER_TYPE: (params) =>
      `'${nameOf(params)}' must be type of ${typesOf(params)} when calling ${params.fnName}(), received type: ${typeof params.value}.`,
    INVALID_PARAMETER_EMPTY: (params) =>
      `'${nameOf(params)}' cannot be empty when calling ${params.fnName}().`,
    // A list ["a", "b"] becomes "one of a|b", and the text "0~100" becomes "the range of 0~100".
    INVALID_PARAMETER_RANGE: (params) => {
      const { fnName, rule, value } = params;
      const values = rule?.values;
      const isList = Array.isArray(values);
      // Without a usable rule there is nothing to say about the range, so the language is skipped.
      // Past this line `values` is known to be a list or a span.
      if (!isList && !isSpan(values)) return undefined;

      const wanted = isList ? `one of ${values.join("|")}` : `the range of ${values}`;
      return `'${nameOf(params)}' must be ${wanted} when calling ${fnName}(), received: ${value}.`;
    },
    ERROR_INVALID_SEND_FAIL: () =>
      `Failed to send message, common reasons: the called userID or groupID does not exist. To solve the problem, please go to: ${helpAddresses.sending}.`,
    ERROR_HTTP: () =>
      `The current page is detected to be using the http protocol(or localhost). To ensure smooth access and experience of all functions of QEPCallEngine SDK for production environment users, please use the https protocol to access the audio and video application page. More Info: ${helpAddresses.browsers}.`,
  },
  "zh-CN": {
    FAILURE_SWITCH_TO_AUDIO: () => "切换语音通话失败。",
    NOT_MICROPHONE_LIST: (params) =>
      `NotFoundError，未检测到麦克风设备，请检查您的设备和麦克风上的配置 '${params.fnName}'${describeError(params)}`,
    NOT_CAMERA_LIST: (params) =>
      `NotFoundError，未检测到摄像头设备，请检查您的设备和摄像头上的配置 '${params.fnName}'${describeError(params)}`,
    ERROR_PERMISSION_DENIED: (params) =>
      `NotAllowedError, 您已禁用摄像头/麦克风访问权限，请允许当前应用程序使用摄像头/麦克风。${describeError(params)}`,
    ERROR_KOV_VERSION_OUTDATED: () => "KOV SDK 版本太旧，请升级版本 >= 2.21.2。",
    ERROR_INIT_FAIL: ({ fnName }) =>
      `${fnName}: QEPCallEngine 初始化登录未完成，需要在 init 或 login 完成后使用此 API 。解决方案请前往: ${helpAddresses.initialisation}。`,
    ERROR_PARAM_INVALID: describeInvalidParameters,
    ERROR_REQUEST_REFUSED: ({ value }) =>
      `当前通话状态无法使用该 API。解决方案请前往: ${helpAddresses.callStates}. customStatus: ${value}。`,
    ERROR_REQUEST_REPEATED: ({ fnName }) => `你已经调用 ${fnName}(), 请勿重复调用 '${fnName}'。`,
    ERROR_SCENE_NOT_SUPPORTED: ({ fnName }) => `${fnName}: 当前通话场景不支持该功能。`,
    INVALID_PARAMETER_REQUIRED: (params) =>
      `调用 ${params.fnName}() 方法的时候 '${nameOf(params)}' 是必须的参数, 收到的值为: ${params.value}。`,
    INVALID_PARAMETER_TYPE: (params) =>
      `调用 ${params.fnName}() 方法的时候 '${nameOf(params)}' 必须是 ${typesOf(params)} 类型, 收到的类型是: ${typeof params.value}。`,
    INVALID_PARAMETER_EMPTY: (params) =>
      `调用 ${params.fnName}() 的时候 '${nameOf(params)}' 不能是空。`,
    // Takes the same forms of `values` as the English maker. A form accepted in only one of them
    // would give a message in one language.
    INVALID_PARAMETER_RANGE: (params) => {
      const { fnName, rule, value } = params;
      const values = rule?.values;
      const isList = Array.isArray(values);
      if (!isList && !isSpan(values)) return undefined;

      const wanted = isList ? `必须是 ${values.join("|")} 的其中一种` : `范围是 ${values}`;
      return `调用 ${fnName}() 的时候 '${nameOf(params)}' ${wanted}, 收到的是: ${value}。`;
    },
    ERROR_INVALID_SEND_FAIL: () =>
      `消息发送失败，常见原因：被叫用户 userID 或群 groupID 不存在。解决方案请前往: ${helpAddresses.sending}.`,
    ERROR_HTTP: () =>
      `检测到当前页面正处于 http 协议下，为确保生产环境用户顺畅接入和体验 QEPCallEngine SDK 的全部功能，请使用 https 协议(或 localhost)访问音视频应用页面。详情请前往：${helpAddresses.browsers}。`,
  },
};

/** One sentence a language, with a blank between them. Some errors have none. */
export function buildErrorMessage({
  code,
  params = {},
  languageList = ["en", "zh-CN"],
}: {
  code: number;
  params?: MessageParams;
  languageList?: readonly Language[];
}): string {
  // The codes also map numbers back to names. A number that isn't among them gives undefined, and
  // so an empty message.
  const name = CallEngineErrorCode[code] as ErrorName | undefined;
  if (!name) return "";

  // Languages without a text are dropped before joining, so no stray blanks remain. UNKNOWN with
  // the fnName "call" and no error gives just "'call' throw unknown exception."
  return languageList
    .map((language) => TEXTS[language][name]?.(params))
    .filter(Boolean)
    .join(" ");
}

function describeInvalidParameters({ fnName }: MessageParams): string {
  return `the parameters of the '${fnName}' you called does not meet the requirements, please check the API documentation.`;
}

/**
 * Continues the sentence before it, hence the leading comma. An Error is written with its name and
 * message, as in ", error: NotFoundError: no device."
 */
function describeError({ error }: MessageParams): string {
  return error ? `, error: ${String(error)}.` : ".";
}

/**
 * With `||` an empty key gives way to the rule's name as well.
 */
function nameOf({ key, rule }: MessageParams): string | undefined {
  return key || rule?.name;
}

/**
 * Wrapping and flattening treats a single type and a list of types alike: "string" stays "string",
 * and ["string", "number"] becomes "string|number". Without a rule the result is empty.
 */
function typesOf({ rule }: MessageParams): string {
  return [rule?.type].flat().join("|");
}

/**
 * The tilde alone marks a span. Its ends are neither parsed nor compared, only quoted in the text.
 */
function isSpan(values: unknown): values is string {
  return typeof values === "string" && values.includes("~");
}
