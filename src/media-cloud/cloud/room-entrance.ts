import type { EnterRoomOptions, QVMR } from "#media";

import type { QVMRAppScene, QVMRRoleType } from "../types/enumerations.ts";
import { ROLE_NAMES, SCENE_NAMES } from "../types/media-client-words.ts";
import type { QVMRParams } from "../types/records.ts";

export interface EntranceParams extends Partial<QVMRParams> {
  readonly businessInfo?: string;
  readonly enableAutoPlayDialog?: boolean;
  readonly proxy?: EnterRoomOptions["proxy"];
}

/** What every entry uses, besides what its caller gives. */
export type EntranceSettings = Pick<
  EnterRoomOptions,
  | "autoReceiveAudio"
  | "autoReceiveVideo"
  | "component"
  | "enableAutoPlayDialog"
  | "frameWorkType"
  | "language"
  | "latencyLevel"
  | "proxy"
>;

/** The way of a media client into rooms and out of them. */
export class RoomEntrance {
  settings: EntranceSettings = {};
  private hasEntered = false;
  private isLeaving = false;

  constructor(private readonly client: QVMR) {}

  /** From the end of the entry until the user begins to leave. */
  get isInside(): boolean {
    return this.hasEntered && !this.isLeaving;
  }

  async enter(params: EntranceParams, scene: QVMRAppScene): Promise<void> {
    await this.client.enterRoom(this.getOptions(params, scene));
    // One that has worked serves later entries, too.
    if (params.proxy) this.settings.proxy = params.proxy;
    this.hasEntered = true;
  }

  /** Answers how many others stay, if the service says so. */
  async leave(): Promise<number | undefined> {
    this.isLeaving = true;
    const others = await this.client.exitRoom();
    this.hasEntered = false;
    this.isLeaving = false;
    return others;
  }

  private getOptions(params: EntranceParams, scene: QVMRAppScene): EnterRoomOptions {
    const { sdkAppId = 0, userId = "", userSig = "", roomId, strRoomId, role } = params;
    const { settings } = this;
    return {
      ...settings,
      sdkAppId,
      userId,
      userSig,
      roomId,
      strRoomId,
      proxy: params.proxy || settings.proxy,
      role: ROLE_NAMES[role as QVMRRoleType],
      scene: SCENE_NAMES[scene],
      enableAutoPlayDialog: params.enableAutoPlayDialog || settings.enableAutoPlayDialog,
      privateMapKey: params.privateMapKey || undefined,
      businessInfo: params.businessInfo || undefined,
      userDefineRecordId: params.userDefineRecordId || undefined,
    };
  }
}
