const defaultChatFeatures = {
  DownloadFile: true,
  CopyMessage: true,
  DeleteMessage: true,
  RevokeMessage: true,
  QuoteMessage: true,
  ForwardMessage: true,
  TranslateMessage: true,
  VoiceToText: true,
  MultiSelection: true,
  EmojiReaction: true,
  InputEmoji: true,
  InputStickers: true,
  InputImage: true,
  InputVoice: true,
  InputVideo: true,
  InputFile: true,
  InputAlbum: true,
  InputCamera: true,
  InputEvaluation: true,
  InputQuickReplies: true,
  InputMention: true,
  MessageSearch: true,
  ReadStatus: true,
  ClearHistory: false,
};

export type ChatFeatureName = keyof typeof defaultChatFeatures;

/** Every feature name under itself, for readers that prefer a word the compiler knows. */
export const ChatFeature = Object.fromEntries(
  Object.keys(defaultChatFeatures).map((name) => [name, name]),
) as { readonly [Name in ChatFeatureName]: Name };

/** What the open chat offers, what kind of chat it is, and the theme. */
export class ChatFeatureConfig {
  private static instance: ChatFeatureConfig | undefined;

  private chatType = "";
  private theme = "light";
  private features: Record<string, boolean> = { ...defaultChatFeatures };

  static getInstance(): ChatFeatureConfig {
    return (this.instance ??= new ChatFeatureConfig());
  }

  setChatType(type: string): void {
    this.chatType = type;
  }

  getChatType(): string {
    return this.chatType;
  }

  setTheme(theme: string): void {
    this.theme = theme;
  }

  getTheme(): string {
    return this.theme;
  }

  showQEPChatFeatures(names?: readonly string[]): void {
    for (const name of names ?? []) this.features[name] = true;
  }

  hideQEPChatFeatures(names?: readonly string[]): void {
    for (const name of names ?? []) {
      if (this.features[name]) this.features[name] = false;
    }
  }

  /** One switch, or without a name the live record of all. */
  getFeatureConfig(): Record<string, boolean>;
  getFeatureConfig(name: string): boolean | undefined;
  getFeatureConfig(name?: string): Record<string, boolean> | boolean | undefined {
    return name === undefined ? this.features : this.features[name];
  }

  resetFeatureConfig(): void {
    this.features = { ...defaultChatFeatures };
  }
}
