import { AppConfig } from "./app-config.ts";
import { isNativeShell } from "./native-shell.ts";

/** In the native shell, lets push notices of this user come from now on. Nobody has to wait for it, and it never fails. */
export async function registerNativePush(userID: string): Promise<void> {
  if (!userID || !isNativeShell()) return;

  try {
    const { ZorvikPush } = await import("./push-plugin.ts");
    const { ready, reason } = await ZorvikPush.isAvailable();
    if (!ready) {
      console.info("[native-push] standby:", reason ?? "not_configured");
      return;
    }
    const sdkAppId = AppConfig.messagingAppId;
    const { ok, message } = await ZorvikPush.registerPush({ userID, sdkAppId });
    if (!ok) console.info("[native-push] register skipped:", message);
  } catch (error) {
    console.warn("[native-push] register failed:", error);
  }
}
