import { OWN_PLUGINS, type QVMR } from "#media";

import { ignoreAbort, startOrUpdate } from "./failures.ts";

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
  /**
   * The plug-ins that run, from the moment that they are asked to: one that still loads when a call ends would
   * otherwise work in the next one.
   */
  private readonly running = new Set<string>();

  constructor(
    private readonly client: QVMR,
    /** The effect may give up while it runs. */
    private readonly handleBackgroundError: (error: unknown) => void,
  ) {}

  installBackground(assetsPath?: string): Promise<void> {
    return this.install(BACKGROUND_PLUGIN, assetsPath);
  }

  installBeauty(assetsPath?: string): Promise<void> {
    return this.install(BEAUTY_PLUGIN, assetsPath);
  }

  async setBackground(params: BackgroundParams): Promise<void> {
    if (!params.enable) await this.stop(BACKGROUND_PLUGIN);
    else if (this.running.has(BACKGROUND_PLUGIN)) await this.updateBackground(params);
    else await this.startBackground(params);
  }

  /** From 0 to 9. All at 0 is the plain picture. */
  async setBeauty(...[beautyLevel, whitenessLevel, ruddinessLevel]: BeautyLevels): Promise<void> {
    for (const [name, level] of Object.entries({ beautyLevel, whitenessLevel, ruddinessLevel })) {
      const isInRange = level >= 0 && level <= HIGHEST_LEVEL;
      if (!isInRange) throw new RangeError(`${name} must be between 0 and ${HIGHEST_LEVEL}`);
    }
    if (beautyLevel + whitenessLevel + ruddinessLevel === 0) {
      await this.stop(BEAUTY_PLUGIN);
      return;
    }

    const options = {
      beauty: beautyLevel / HIGHEST_LEVEL,
      brightness: whitenessLevel / HIGHEST_LEVEL,
      ruddy: ruddinessLevel / HIGHEST_LEVEL,
    };
    const update = () => this.client.updatePlugin(BEAUTY_PLUGIN, options);
    if (this.running.has(BEAUTY_PLUGIN)) await update();
    else await this.start(BEAUTY_PLUGIN, options, update);
  }

  /** The next call begins with the plain picture. */
  async end(): Promise<void> {
    await Promise.all([...this.running].map((plugin) => this.stop(plugin)));
  }

  private async install(name: string, assetsPath?: string): Promise<void> {
    const plugin = await OWN_PLUGINS.get(name)!();
    this.client.use({ plugin, assetsPath });
  }

  private async startBackground(params: BackgroundParams): Promise<void> {
    const options = {
      ...params,
      src: params.imagePath,
      onAbort: (error: unknown) => {
        this.running.delete(BACKGROUND_PLUGIN);
        this.handleBackgroundError(error);
      },
    };
    await this.start(BACKGROUND_PLUGIN, options, () => this.updateBackground(params));
  }

  private async updateBackground(params: BackgroundParams): Promise<void> {
    const { type, blurLevel, imagePath: src } = params;
    if (type === "blur") await this.client.updatePlugin(BACKGROUND_PLUGIN, { type, blurLevel });
    if (type === "image") await this.client.updatePlugin(BACKGROUND_PLUGIN, { type, src });
  }

  private async start(
    plugin: string,
    options: object,
    update: () => Promise<unknown>,
  ): Promise<void> {
    this.running.add(plugin);
    try {
      await startOrUpdate(() => this.client.startPlugin(plugin, options), update);
    } catch (error) {
      this.running.delete(plugin);
      throw error;
    }
  }

  private async stop(plugin: string): Promise<void> {
    this.running.delete(plugin);
    await ignoreAbort(this.client.stopPlugin(plugin));
  }
}
