/** The small tools and platform flags that modules import and plug-ins receive as `utils`. */
export { deepMerge } from "../shared/counting-merge.ts";
export { deepCopyWithMethods } from "./deep-copy.ts";
export { generatePromise } from "./deferred-promise.ts";
export { httpRequest } from "./http-request.ts";
export { isEmpty } from "./is-empty.ts";
export * from "./platform.ts";
export { randomInt, randomString } from "./random.ts";
export { isSafeKey as isValidRequestKey } from "./safe-keys.ts";
export { safeStringify } from "./safe-json.ts";
export * from "./value-kinds.ts";
