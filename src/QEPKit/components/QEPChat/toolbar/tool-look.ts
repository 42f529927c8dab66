import { ChatFeatureConfig } from "../../../shared/feature-switches.ts";
import { translate } from "../../../shared/translate.ts";

/** The form of an icon that can be seen in the theme in use. */
export function iconInTheme(icon: { readonly light: string; readonly dark: string }): string {
  return ChatFeatureConfig.getInstance().getTheme() === "dark" ? icon.dark : icon.light;
}

/** What a tool is called in the language in use. Tools of other kits may have titles that no table knows. */
export function toolName(title: string): string {
  const key = `toolbar.${title}`;
  const name = translate(key);
  return name === key ? title : name;
}
