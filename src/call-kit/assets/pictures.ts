/** Written by tools/assets/make-pictures.mjs. */
export { default as macSettingsEn } from "./pictures/mac-settings-en.svg";
export { default as macSettingsZh } from "./pictures/mac-settings-zh.svg";
export { default as windowsSettingsEn } from "./pictures/windows-settings-en.svg";
export { default as windowsSettingsZh } from "./pictures/windows-settings-zh.svg";
