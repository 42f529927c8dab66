import type { TextIn } from "#texts";

import { ChatFeatureConfig } from "../../../shared/feature-switches.ts";
import { translate } from "../../../shared/translate.ts";

/** The form of an icon that can be seen in the theme in use. */
export function iconInTheme(icon: { readonly light: string; readonly dark: string }): string {
  return ChatFeatureConfig.getInstance().getTheme() === "dark" ? icon.dark : icon.light;
}

export type ToolTitle = TextIn<"toolbar">;

/** What a tool is called in the language in use. */
export function toolName(title: ToolTitle): string {
  const key = `toolbar.${title}` as const;
  const name = translate(key);
  return name === key ? title : name;
}
