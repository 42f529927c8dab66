/*
 * Asks the browser for camera and microphone access and reports what it answers. `getPermissions`
 * first triggers the prompt if wanted, then reads both states through the shared manager. The
 * first read of a device queries the browser and keeps the status object, whose change event makes
 * the manager emit both states; later reads use the kept object.
 */
import { Emitter } from "#common";

import { loggerManager } from "../base/reports/logger.ts";

type DeviceKind = "camera" | "microphone";
export type PermissionStates = Partial<Record<DeviceKind, PermissionState>>;

export interface PermissionOptions {
  /** Whether the user is asked first. */
  request?: boolean;
  types?: DeviceKind[];
}

/** Knows whether this page may use camera and microphone, and tells when that changes. */
export class PermissionManager extends Emitter<{
  "permission-state-change": [states: PermissionStates];
}> {
  private readonly log = loggerManager.createLogger({ id: "pm" });
  private readonly states = new Map<DeviceKind, PermissionStatus>();

  /** Never fails: whoever refuses shows in the states. */
  async request(types: DeviceKind[]): Promise<void> {
    this.log.info(`request ${types.join(", ")}`);
    // With neither device named, `getUserMedia` would be given false for both and reject.
    if (types.length === 0) return;

    try {
      const stream = await navigator.mediaDevices.getUserMedia({
        video: types.includes("camera"),
        audio: types.includes("microphone"),
      });
      // Just the user's answer is wanted: tracks left running would keep the camera or microphone
      // in use.
      for (const track of stream.getTracks()) track.stop();
    } catch (error) {
      this.log.error(`getPermissions request failed, error: ${messageOf(error)}`);
    }
  }

  /** Nothing where the browser doesn't tell. */
  async get(name: DeviceKind): Promise<PermissionState | undefined> {
    try {
      // The browser keeps `state` of a status object up to date, so a kept one needs no second
      // query.
      const status = this.states.get(name) ?? (await this.watch(name));
      this.log.info(`get ${name} permission state: ${status.state}`);
      return status.state;
    } catch (error) {
      this.log.error(`get ${name} permission failed, error: ${messageOf(error)}`);
      return undefined;
    }
  }

  destroy(): void {
    for (const status of this.states.values()) {
      status.removeEventListener("change", this.handleChange);
    }
    this.states.clear();
  }

  private async watch(name: DeviceKind): Promise<PermissionStatus> {
    const status = await navigator.permissions.query({ name: name as PermissionName });
    this.states.set(name, status);
    status.addEventListener("change", this.handleChange);
    return status;
  }

  /**
   * An arrow field, so that adding and removing the listener pass the same function and `this`
   * stays the manager. A device that was never read is reported as undefined.
   */
  private readonly handleChange = (): void => {
    this.emit("permission-state-change", {
      camera: this.states.get("camera")?.state,
      microphone: this.states.get("microphone")?.state,
    });
  };
}

/** The page's one. */
export const permissionManager = new PermissionManager();

/** Answers both states, whichever were asked for. */
export async function getPermissions({
  request = true,
  types = ["camera", "microphone"],
}: PermissionOptions): Promise<PermissionStates> {
  if (request) await permissionManager.request(types);
  const [camera, microphone] = await Promise.all([
    permissionManager.get("camera"),
    permissionManager.get("microphone"),
  ]);
  return { camera, microphone };
}

function messageOf(error: unknown): unknown {
  return error instanceof Error ? error.message : error;
}
