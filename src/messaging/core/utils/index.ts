import { deepMerge } from "../shared/counting-merge.ts";
import { deepCopyWithMethods } from "./deep-copy.ts";
import { httpRequest } from "./http-request.ts";
import { isEmpty } from "./is-empty.ts";
import { getPlatformType, IN_BROWSER, platform } from "./platform.ts";
import { randomInt } from "./random.ts";
import { safeStringify } from "./safe-json.ts";
import { getType, isArray, isNumber, isObject, isPlainObject, isString } from "./value-kinds.ts";

/** The small tools and platform flags that every plug-in receives. Whatever only one needs it imports itself. */
export const utils = {
  IN_BROWSER,
  deepCopyWithMethods,
  deepMerge,
  getPlatformType,
  getType,
  httpRequest,
  isArray,
  isEmpty,
  isNumber,
  isObject,
  isPlainObject,
  isString,
  platform,
  randomInt,
  safeStringify,
};
