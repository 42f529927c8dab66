interface ShellWindow {
  readonly androidBridge?: object;
  readonly webkit?: { readonly messageHandlers?: { readonly bridge?: object } };
}

/** The shell gives its page one of these bridges. Its library talks through them, and is loaded only where it can. */
export function isNativeShell(): boolean {
  const { androidBridge, webkit } = globalThis as ShellWindow;
  return Boolean(androidBridge ?? webkit?.messageHandlers?.bridge);
}
