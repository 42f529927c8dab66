/** Small helpers that know nothing of chats or calls, each used by at least two rooms. */
export {
  Emitter,
  type Emits,
  type EventTable,
  type Listener,
  type Registration,
} from "./emitter.ts";
export { isForInputMethod } from "./input-method.ts";
export { isRecord, parseRecord, type JsonRecord } from "./json.ts";
export { keepThroughReloads, takeKept } from "./kept-view.ts";
export { LatestCall } from "./latest-call.ts";
export { isH5, isMobile, isPC } from "./layout-flags.ts";
export { fetchFile } from "./fetch-file.ts";
export { isServed, untilLineIsBack } from "./line.ts";
export { handleGridKey, handleListKey, handleMenuKey } from "./menu-keys.ts";
export { MAX_NICKNAME_LENGTH } from "./nickname-limit.ts";
export { readFileName, readName, readNumber, readText } from "./outside-values.ts";
export { parseAddress } from "./parse-address.ts";
export {
  areAllChosen,
  choosableOf,
  isChosen,
  toggleAll,
  toggleCandidate,
  type Choosable,
} from "./people-choice.ts";
export { findPresetFile, presetAvatars, presetGroupAvatar } from "./preset-avatars.ts";
export { RecentKeys } from "./recent-keys.ts";
export { hideSecretField, hideSecrets } from "./secrets.ts";
export { isThisMachine } from "./this-machine.ts";
export { isWriting } from "./writing.ts";
