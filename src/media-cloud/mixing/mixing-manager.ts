import { Emitter } from "#common";
import type { QVMR } from "#media";

import type { QVMRCloud } from "../cloud/qvmr-cloud.ts";
import type { MixingEvents, MixPublishParams, QVMRMediaSource } from "../types/mixing.ts";
import type { MediaMixing } from "./media-mixing.ts";

type Operation = Exclude<keyof MediaMixing, symbol>;

/**
 * Makes the outgoing picture of several sources: cameras, screens, images, texts and videos. Calls do without it, so
 * that what it takes is loaded only when a preview is bound. A page has one, which belongs to the cloud that asked first.
 */
export class QVMRMediaMixingManager extends Emitter<MixingEvents> {
  private static shared: QVMRMediaMixingManager | undefined;

  static getInstance(cloud: QVMRCloud, client: QVMR): QVMRMediaMixingManager {
    this.shared ??= new QVMRMediaMixingManager(cloud, client);
    return this.shared;
  }

  static handleCloudEnded(cloud: QVMRCloud): void {
    const { shared } = this;
    if (shared?.cloud !== cloud) return;

    // The next cloud may ask for a mix of its own while this one still ends.
    this.shared = undefined;
    void shared.destroy();
  }

  private mixing: Promise<MediaMixing> | undefined;

  private constructor(
    private readonly cloud: QVMRCloud,
    private readonly client: QVMR,
  ) {
    super();
  }

  /** Shows the mix in the element, where the user can move and resize its sources. Comes before all sources. */
  async bindPreviewArea(view?: HTMLElement | null): Promise<void> {
    await this.ask("bindPreviewArea", view);
  }

  async addMediaSource(source: QVMRMediaSource): Promise<void> {
    await this.ask("addMediaSource", source);
  }

  async updateMediaSource(source: QVMRMediaSource): Promise<void> {
    await this.ask("updateMediaSource", source);
  }

  async removeMediaSource(source: QVMRMediaSource): Promise<void> {
    await this.ask("removeMediaSource", source);
  }

  /** Sends the mix in place of the camera. */
  async startPublish(): Promise<void> {
    await this.ask("startPublish");
  }

  async stopPublish(): Promise<void> {
    await this.ask("stopPublish");
  }

  async updatePublishParams(params: MixPublishParams): Promise<void> {
    await this.ask("updatePublishParams", params);
  }

  /** Ends the mix with all that it captures. */
  async destroy(): Promise<void> {
    if (this.mixing) await this.ask("destroy");
    this.removeAllListeners();
    if (QVMRMediaMixingManager.shared === this) QVMRMediaMixingManager.shared = undefined;
  }

  private async ask<Name extends Operation>(
    name: Name,
    ...args: Parameters<MediaMixing[Name]>
  ): Promise<void> {
    this.cloud._logger.info(`[QVMRMediaMixingManager]${name}:`, ...args);
    this.mixing ??= this.load();
    const mixing = await this.mixing;
    await (mixing[name] as (...values: typeof args) => Promise<void>).apply(mixing, args);
  }

  private async load(): Promise<MediaMixing> {
    try {
      const { MediaMixing: Mixing } = await import("./media-mixing.ts");
      return new Mixing(this.cloud, this.client, this);
    } catch (error) {
      // The network may be back when somebody asks again.
      this.mixing = undefined;
      throw error;
    }
  }
}
