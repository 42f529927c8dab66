import { registerPlugin } from "@capacitor/core";

export interface PushAvailability {
  readonly ready: boolean;
  readonly reason?: string;
}

export interface PushRegistration {
  readonly ok: boolean;
  readonly message?: string;
}

/** The native shell's way to receive push notices of the messaging service. */
export interface PushPlugin {
  isAvailable(): Promise<PushAvailability>;
  registerPush(user: {
    readonly userID: string;
    readonly sdkAppId: number;
  }): Promise<PushRegistration>;
}

export const ZorvikPush = registerPlugin<PushPlugin>("ZorvikPush", {
  web: async () => new (await import("./push-web-fallback.ts")).ZorvikPushWeb(),
});
