import { settings } from "../settings.ts";

/** What the native shell and the app agree on. */
export const AppConfig = {
  appName: settings.appName,
  androidPackage: "com.zorvik.chat",
  iosBundleId: "com.zorvik.chat",
  messagingAppId: settings.messagingAppId,
  /** The page that the shell shows. */
  remoteWebUrl: settings.remoteWebUrl,
} as const;
