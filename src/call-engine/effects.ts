/*
 * Hands two kinds of change to the own picture, the background and the beauty settings, to the
 * media cloud. A background that fails is logged and thrown on, so the caller learns of it, while
 * a beauty failure ends in the logs. No state is kept between calls.
 */
import { QVMRBeautyStyle, type QVMRCloud } from "#media-cloud";

import { callEngineLogger } from "./console-logger.ts";
import type { UsageLog } from "./module.ts";

type BackgroundChoice = { readonly enable: boolean } & (
  | { readonly type: "blur"; readonly blurLevel: number }
  | { readonly type: "image"; readonly imagePath: string }
);

/** From 0 to 9. */
export interface BeautyLevels {
  readonly style: QVMRBeautyStyle;
  readonly beautyLevel: number;
  readonly whitenessLevel: number;
  readonly ruddinessLevel: number;
}

const STYLES: readonly unknown[] = [
  QVMRBeautyStyle.QVMRBeautyStyleSmooth,
  QVMRBeautyStyle.QVMRBeautyStyleNature,
];

/** What calls do to the own picture before the others see it. */
export class EngineEffects {
  constructor(
    private readonly cloud: QVMRCloud,
    private readonly logger: UsageLog,
  ) {}

  async setBackground(choice: BackgroundChoice): Promise<void> {
    try {
      // The cloud takes this request as JSON text: blur at level 3 becomes
      // {"api":"enableVirtualBackground","params":{"enable":true,"type":"blur","blurLevel":3}}.
      const request = { api: "enableVirtualBackground", params: choice };
      await this.cloud.callExperimentalAPI(JSON.stringify(request));
    } catch (error) {
      callEngineLogger.error("setVirtualBackground.fail, ", error);
      this.logger.error("setVirtualBackground.fail", { type: "api", text: { error } });
      throw error;
    }
  }

  /** A call goes on as well without it, so a failure is only noted. */
  async setBeauty(levels: BeautyLevels): Promise<void> {
    const { style, beautyLevel, whitenessLevel, ruddinessLevel } = levels;
    // A style outside STYLES never reaches the cloud, and the caller's promise still resolves.
    if (!STYLES.includes(style)) {
      callEngineLogger.error("setBeautyLevel.fail style valid, ", style);
      return;
    }

    try {
      await this.cloud.setBeautyStyle(style, beautyLevel, whitenessLevel, ruddinessLevel);
    } catch (error) {
      // Reported as information rather than as an error, unlike a background that fails.
      this.logger.info("setBeautyLevel.fail", { type: "api", text: { error } });
      callEngineLogger.error("setBeautyLevel.fail", error);
    }
  }
}
