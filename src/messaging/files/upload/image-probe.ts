import { withTimeout } from "es-toolkit";

import { getMiniApp } from "../../core/mini-app/mini-app.ts";
import { addAuthToUrl } from "../resource-address.ts";

/** Connections can fall silent without an end, and other pictures may wait for this one. */
const LONGEST_LOADING_MS = 10_000;
const UNKNOWN = { width: 0, height: 0 };

/** The size of a picture in pixels; 0 × 0 when it can't be found out. */
export async function probeImageWidthHeight(
  address: string,
): Promise<{ width: number; height: number }> {
  const miniApp = getMiniApp();
  if (miniApp) return miniApp.files.measure(addAuthToUrl(address));
  if (typeof Image === "undefined") return UNKNOWN;

  const image = new Image();
  image.src = addAuthToUrl(address);
  try {
    await withTimeout(() => image.decode(), LONGEST_LOADING_MS);
    return { width: image.naturalWidth, height: image.naturalHeight };
  } catch {
    return UNKNOWN;
  }
}
