/** What one part of the UI contributes to another, such as a button in the toolbar below a chat. */
export interface ExtensionItem {
  /** For the consumer; the registry answers items in the order of their providers. */
  readonly weight: number;
  readonly text: string;
  readonly icon: string;
  readonly data: { readonly name?: string; readonly [field: string]: unknown };
  readonly listener: {
    onClicked(params?: unknown): unknown;
    /** The pointer is there: what a click will need can be loaded. */
    onApproached?(): unknown;
  };
}

export interface ExtensionProvider {
  onGetExtension(extensionID: string, params?: unknown): readonly ExtensionItem[];
}

export class QEPExtensionManager {
  private readonly extensionMap = new Map<string, Set<ExtensionProvider>>();

  registerExtension(extensionID: string, provider: ExtensionProvider): void {
    console.log(`QEPExtensionManager.registerExtension extensionID:${extensionID}`);
    const providers = this.extensionMap.get(extensionID);
    if (providers) providers.add(provider);
    else this.extensionMap.set(extensionID, new Set([provider]));
  }

  unregisterExtension(extensionID: string, provider: ExtensionProvider): void {
    console.log(`QEPExtensionManager.unregisterExtension extensionID:${extensionID}`);
    this.extensionMap.get(extensionID)?.delete(provider);
  }

  getExtensionList(extensionID: string, params?: unknown): ExtensionItem[] {
    const paramsText = params === undefined ? "" : JSON.stringify(params);
    console.log(
      `QEPExtensionManager.getExtensionList extensionID:${extensionID} params:${paramsText}`,
    );
    const providers = [...(this.extensionMap.get(extensionID) ?? [])];
    return providers.flatMap((provider) => provider.onGetExtension(extensionID, params));
  }
}
