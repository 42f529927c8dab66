import { findMiniAppHost } from "../mini-app/hosts.ts";
import { utils } from "./index.ts";
import {
  ANDROID_VERSION,
  IN_BROWSER,
  IN_NODE,
  IOS_VERSION,
  IS_ANDROID,
  IS_IOS,
  IS_MAC,
  IS_WIN,
  IS_WORKER_AVAILABLE,
  isIOSWebView,
  USER_AGENT,
} from "./platform.ts";
import { randomString } from "./random.ts";
import { isSafeKey } from "./safe-keys.ts";
import { isObject } from "./value-kinds.ts";

/**
 * Gives plug-ins of the application the rest of the utilities and platform flags, in `core.utils` and `core.helper`. An
 * application whose plug-ins look for them calls this before `use`. Pages that don't call it don't load it.
 */
export function offerAllUtilities(): void {
  Object.assign(utils, describeBrowser(), describeMiniApp(), describeNativeApp(), {
    base16EncodeBinaryString,
    generatePromise,
    isArrayOrObject: isObject,
    isH5: () => IN_BROWSER && (IS_IOS || IS_ANDROID),
    isIOSWebView,
    isUndefined: (value: unknown) => value === undefined,
    isValidRequestKey: isSafeKey,
    randomString,
  });
}

function describeBrowser() {
  const names = (pattern: RegExp) => pattern.test(USER_AGENT);
  const isEdge = names(/Edg(e|A|iOS)?\//);
  const isChrome = !isEdge && names(/(Chrome|CriOS)\//);
  const version = /(?:MSIE |rv:)(\d+)/.exec(USER_AGENT)?.[1];
  const isExplorer = names(/MSIE |Trident\//);
  return {
    ANDROID_VERSION,
    IE_VERSION: isExplorer && Number(version),
    IN_NODE,
    IOS_VERSION,
    IS_ANDROID,
    IS_CHROME: isChrome,
    IS_EDGE: isEdge,
    IS_FIREFOX: names(/(Firefox|FxiOS)\//),
    IS_IE: isExplorer,
    IS_IOS,
    IS_IPAD: IS_IOS && !names(/iPhone|iPod/),
    IS_IPHONE: names(/iPhone/),
    IS_IPOD: names(/iPod/),
    IS_MAC,
    IS_PIMLO: names(/Pimlo/i),
    IS_SAFARI: !isEdge && !isChrome && names(/Safari\//) && !names(/Android|FxiOS/),
    IS_WIN,
    IS_WORKER_AVAILABLE,
    USER_AGENT,
  };
}

function describeMiniApp() {
  const host = findMiniAppHost();
  const { name, api, isGame = false, isPlugin = false, isNativeApp = false } = host ?? {};
  const system = api?.getSystemInfoSync();
  const isOnDesk = /windows|mac/i.test(system?.platform ?? "");
  const isFeishu = name === "tt" && /feishu|lark/i.test(system?.appName ?? "");
  const isTT = name === "tt" && !isFeishu;
  return {
    IN_ALIPAY_MINI_APP: name === "my",
    IN_BAIDU_MINI_APP: name === "swan",
    IN_DRUBB_MINI_APP: name === "drubb",
    IN_FEISHU_MINI_APP: isFeishu,
    IN_JD_MINI_APP: name === "jd",
    IN_MINI_APP: host !== undefined,
    IN_PIMLO_MINI_APP: name === "pimlo",
    IN_PIMLO_MINI_APP_DESK: name === "pimlo" && isOnDesk,
    IN_PIMLO_MINI_GAME: name === "pimlo" && isGame,
    IN_PIMLO_MINI_PLUGIN: isPlugin,
    IN_TT_MINI_APP: isTT,
    IN_TT_MINI_GAME: isTT && isGame,
    IN_UNI_APP: "uni" in globalThis,
    IN_UNI_NATIVE_APP: isNativeApp,
    MINI_APP_NAMESPACE: api,
    isUniIOSApp: () => isNativeApp && system?.platform?.toLowerCase() === "ios",
  };
}

/** Beside `IN_UNI_NATIVE_APP`. */
function describeNativeApp() {
  const { navigator, androidBridge, webkit } = globalThis as {
    navigator?: { product?: string };
    androidBridge?: object;
    webkit?: { messageHandlers?: { bridge?: object } };
  };
  return {
    /** The screens are made of the system's own parts, and there is no page. */
    IN_NATIVE_COMPONENT_APP: navigator?.product === "ReactNative",
    /** A page in the shell of an app, which gives it one of these bridges. */
    IN_NATIVE_SHELL_APP: Boolean(androidBridge ?? webkit?.messageHandlers?.bridge),
    /** We have no framework of our own for native apps. Plug-ins that ask get an answer. */
    IN_OWN_NATIVE_APP: false,
  };
}

function generatePromise<Value>() {
  let resolve!: (value: Value) => void;
  let reject!: (reason: unknown) => void;
  const promise = new Promise<Value>((...settle) => ([resolve, reject] = settle));
  return { promise, resolve, reject };
}

/** Each character of a binary text is one byte. */
function base16EncodeBinaryString(text: string): string {
  return Array.from(text, (character) =>
    character.charCodeAt(0).toString(16).padStart(2, "0"),
  ).join("");
}
