/*
 * Describes the tabs of the home screen as plain data, in the order of the array, each with a
 * name, a label and one icon for either state.
 */
import {
  contactsIcon,
  contactsSelectedIcon,
  messagesIcon,
  messagesSelectedIcon,
  profileIcon,
  profileSelectedIcon,
} from "../../icons/home.ts";
import type { AppTextKey } from "../../languages/translate.ts";

export type TabName = "message" | "relation" | "profile";

export interface NavigationItem {
  readonly name: TabName;
  /**
   * A key for the translation, not the text itself; a key that AppTextKey doesn't have fails to
   * compile.
   */
  readonly label: AppTextKey;
  readonly icon: string;
  readonly selectedIcon: string;
}

export const navigationItems: readonly NavigationItem[] = [
  { name: "message", label: "Home.消息", icon: messagesIcon, selectedIcon: messagesSelectedIcon },
  {
    name: "relation",
    label: "Home.通讯录",
    icon: contactsIcon,
    selectedIcon: contactsSelectedIcon,
  },
  {
    name: "profile",
    label: "Home.个人中心",
    icon: profileIcon,
    selectedIcon: profileSelectedIcon,
  },
];
