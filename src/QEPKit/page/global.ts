/** The kit's global object: the page's window. Add-ons find the kit's registries and callbacks on it. */
export const QEPGlobal = globalThis as typeof globalThis & Record<string, unknown>;
