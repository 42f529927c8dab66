/*
 * Gives the labels of picture-only buttons for each language of the kit. They stand apart from the
 * tables behind Translate, so a reader picks them directly with a CallKitLanguage value. The
 * Record type turns a missing language or label into a compile error, whereas those tables may
 * declare texts as missing.
 */
import { CallKitLanguage } from "../constants.ts";

interface ControlNames {
  readonly minimize: string;
  readonly restore: string;
  readonly fullScreen: string;
  readonly enlarge: string;
  readonly close: string;
  readonly showMoreButtons: string;
  readonly showFewerButtons: string;
}

/** What screen readers say of buttons that show nothing but a picture. */
export const controlNames: Readonly<Record<CallKitLanguage, ControlNames>> = {
  [CallKitLanguage.EN]: {
    minimize: "Minimise",
    restore: "Back to the call",
    fullScreen: "Full screen",
    enlarge: "Show larger",
    close: "Close",
    showMoreButtons: "Show more buttons",
    showFewerButtons: "Show fewer buttons",
  },
  [CallKitLanguage["ZH-CN"]]: {
    minimize: "最小化",
    restore: "返回通话",
    fullScreen: "全屏",
    enlarge: "放大画面",
    close: "关闭",
    showMoreButtons: "显示更多按钮",
    showFewerButtons: "收起按钮",
  },
  [CallKitLanguage.JA_JP]: {
    minimize: "最小化",
    restore: "通話に戻る",
    fullScreen: "全画面表示",
    enlarge: "大きく表示",
    close: "閉じる",
    showMoreButtons: "ボタンをすべて表示",
    showFewerButtons: "ボタンを折りたたむ",
  },
};
