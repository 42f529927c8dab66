import { parseRecord } from "#common";
import { EVENT } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";

/** What the service does for people who can't read or hear a message. One that says nothing does everything. */
export interface TextOffers {
  /** The languages that texts are translated into, each with those that it is translated from. */
  readonly translations?: Readonly<Record<string, unknown>>;
  readonly hasVoiceToText: boolean;
}

/** Keeps in the store what the service's settings say of translations and of voice messages. */
export class TextOffersHandler extends ClientAccess {
  init(): void {
    this.getEngine().eventCenter.addEvent(EVENT.SERVER_CONFIG_UPDATED, () => void this.learn());
  }

  /** The settings may have come before the engine listened. */
  async learn(): Promise<void> {
    try {
      const [translations, voiceToText] = await Promise.all(
        ["translations", "voice_to_text"].map((name) => this.readSetting(name)),
      );
      this.store.update("application", "textOffers", {
        translations: parseRecord(translations),
        hasVoiceToText: voiceToText !== "0",
      });
    } catch (error) {
      console.debug("The service's settings can't be read; all is offered.", error);
    }
  }

  private async readSetting(name: string): Promise<string> {
    const answer = await this.client.callExperimentalAPI("getServerConfig", name);
    return (answer as { readonly data: string }).data;
  }
}
