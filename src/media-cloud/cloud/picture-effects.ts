import type { QVMR } from "#media";

import { ignoreAbort } from "./failures.ts";

export interface BackgroundParams {
  readonly enable?: boolean;
  readonly type?: string;
  readonly blurLevel?: number;
  /** The address of the picture that is shown in place of the room. */
  readonly imagePath?: string;
}

export type BeautyLevels = [beautyLevel: number, whitenessLevel: number, ruddinessLevel: number];

const BACKGROUND_PLUGIN = "VirtualBackground";
const BEAUTY_PLUGIN = "BasicBeauty";
const HIGHEST_LEVEL = 9;

/** What is done to the camera's picture of one media client. */
export class PictureEffects {
  private isBackgroundReplaced = false;
  private isBeautified = false;

  constructor(
    private readonly client: QVMR,
    /** The effect may give up while it runs. */
    private readonly handleBackgroundError: (error: unknown) => void,
  ) {}

  async setBackground(params: BackgroundParams): Promise<void> {
    if (!params.enable) await this.endBackground();
    else if (this.isBackgroundReplaced) await this.updateBackground(params);
    else await this.startBackground(params);
  }

  /** From 0 to 9. All at 0 is the plain picture. */
  async setBeauty(...[beautyLevel, whitenessLevel, ruddinessLevel]: BeautyLevels): Promise<void> {
    for (const [name, level] of Object.entries({ beautyLevel, whitenessLevel, ruddinessLevel })) {
      const isInRange = level >= 0 && level <= HIGHEST_LEVEL;
      if (!isInRange) throw new RangeError(`${name} must be between 0 and ${HIGHEST_LEVEL}`);
    }
    if (beautyLevel + whitenessLevel + ruddinessLevel === 0) {
      await this.endBeauty();
      return;
    }

    const options = {
      beauty: beautyLevel / HIGHEST_LEVEL,
      brightness: whitenessLevel / HIGHEST_LEVEL,
      ruddy: ruddinessLevel / HIGHEST_LEVEL,
    };
    if (this.isBeautified) await this.client.updatePlugin(BEAUTY_PLUGIN, options);
    else await this.client.startPlugin(BEAUTY_PLUGIN, options);
    this.isBeautified = true;
  }

  /** The next call begins with the plain picture. */
  async end(): Promise<void> {
    await Promise.all([
      this.isBackgroundReplaced && this.endBackground(),
      this.isBeautified && this.endBeauty(),
    ]);
  }

  private async startBackground(params: BackgroundParams): Promise<void> {
    await this.client.startPlugin(BACKGROUND_PLUGIN, {
      ...params,
      src: params.imagePath,
      onAbort: (error: unknown) => {
        this.isBackgroundReplaced = false;
        this.handleBackgroundError(error);
      },
    });
    this.isBackgroundReplaced = true;
  }

  private async updateBackground(params: BackgroundParams): Promise<void> {
    const { type, blurLevel, imagePath: src } = params;
    if (type === "blur") await this.client.updatePlugin(BACKGROUND_PLUGIN, { type, blurLevel });
    if (type === "image") await this.client.updatePlugin(BACKGROUND_PLUGIN, { type, src });
  }

  private async endBackground(): Promise<void> {
    this.isBackgroundReplaced = false;
    await ignoreAbort(this.client.stopPlugin(BACKGROUND_PLUGIN));
  }

  private async endBeauty(): Promise<void> {
    await ignoreAbort(this.client.stopPlugin(BEAUTY_PLUGIN));
    this.isBeautified = false;
  }
}
