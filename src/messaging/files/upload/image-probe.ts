import { getMiniApp } from "../../core/mini-app/mini-app.ts";
import { addAuthToUrl } from "../resource-address.ts";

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
    await image.decode();
    return { width: image.naturalWidth, height: image.naturalHeight };
  } catch {
    return UNKNOWN;
  }
}
