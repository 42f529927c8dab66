/** The maker and name of the graphics processor, where the browser tells them. */
export function getGpuInfo(): string {
  try {
    const canvas = document.createElement("canvas");
    const context = (canvas.getContext("webgl") ??
      canvas.getContext("experimental-webgl")) as WebGLRenderingContext | null;
    const names = context?.getExtension("WEBGL_debug_renderer_info");
    if (!context || !names) return "";

    const { UNMASKED_VENDOR_WEBGL, UNMASKED_RENDERER_WEBGL } = names;
    return [UNMASKED_VENDOR_WEBGL, UNMASKED_RENDERER_WEBGL]
      .map((name) => String(context.getParameter(name)))
      .join(" ");
  } catch {
    return "";
  }
}

/** In the screen's own pixels, such as "2880 * 1800". */
export function getDisplayResolution(): string {
  const { screen, devicePixelRatio } = globalThis;
  if (!screen?.width) return "";
  return `${screen.width * devicePixelRatio} * ${screen.height * devicePixelRatio}`;
}
