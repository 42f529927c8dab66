import { en } from "../en.ts";
import { zh_cn } from "../zh_cn.ts";
import { zh_tw } from "../zh_tw.ts";

/** All languages at once. Pages load one by one with `loadKitTexts`. */
export const kitLanguages = { en, zh_cn, zh_tw };
