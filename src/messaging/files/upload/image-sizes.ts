import type { PluginCore } from "../../core/plugin-services.ts";
import { ImageSize } from "../../protocol/index.ts";
import { computeThumbInfo, type ImageInfoSource, LARGE_PIXELS } from "../image/image-info.ts";
import type { UploadSignature } from "./bvs-uploader.ts";
import { probeImageWidthHeight } from "./image-probe.ts";

/** In the order in which they are sent. */
const SENT_SIZES = [ImageSize.ORIGINAL, ImageSize.LARGE, ImageSize.THUMBNAIL];

/** Finds out where an uploaded picture is in full size, large and as a thumbnail, and how large each is. */
export async function findImageSizes(
  core: PluginCore,
  { downloadUrl, largeUrl, thumbUrl }: UploadSignature,
  size: number,
): Promise<readonly ImageInfoSource[]> {
  if (largeUrl && thumbUrl) {
    const thumbnail = await probeImageWidthHeight(thumbUrl);
    const large = await probeImageWidthHeight(largeUrl);
    return [
      { size, url: downloadUrl, ...large },
      { url: largeUrl, ...large },
      { url: thumbUrl, ...thumbnail },
    ];
  }

  // A private service has no smaller forms.
  const sizes = core.store.get("instance")?.proxyServer ? [] : await askForSizes(core, downloadUrl);
  if (sizes.length === 0) {
    const { url } = computeThumbInfo({ originUrl: downloadUrl, min: LARGE_PIXELS });
    return [{ size, url }, { url }, { url }];
  }
  return SENT_SIZES.map((type) => {
    const found = sizes.findLast(({ uint32_image_type }) => uint32_image_type === type);
    return {
      size,
      url: found?.str_url,
      width: found?.uint32_width,
      height: found?.uint32_height,
    };
  });
}

async function askForSizes(core: PluginCore, downloadUrl: string) {
  const answer = await core.common.buildAndSendPacket({
    servcmd: "im_bvs_msg.get_imageinfo",
    data: { str_image_url: downloadUrl },
  });
  return answer.rpt_msg_image_info ?? [];
}
