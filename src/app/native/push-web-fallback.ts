import type { PushAvailability, PushPlugin, PushRegistration } from "./push-plugin.ts";

/** Stands in for the plug-in in a browser, which has no push notices. */
export class ZorvikPushWeb implements PushPlugin {
  async isAvailable(): Promise<PushAvailability> {
    return { ready: false, reason: "web_client" };
  }

  async registerPush(): Promise<PushRegistration> {
    return { ok: false, message: "KOVPush only available in native App" };
  }
}
