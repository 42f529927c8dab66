/** The web address, or nothing when the text is none. Browsers of iOS 16 lack the platform's question for it. */
export function parseAddress(text: string, base?: string): URL | undefined {
  try {
    return new URL(text, base);
  } catch {
    return undefined;
  }
}
