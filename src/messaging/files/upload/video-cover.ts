/*
 * Asks the storage service for a cover by the snapshot address of an upload, measures the picture,
 * and returns its address together with its size. The cover's name is random, four numbers joined
 * by hyphens, so that uploads don't share one.
 */
import type { PluginCore } from "../../core/plugin-services.ts";
import type { VideoContent } from "../../payloads.ts";
import { addAuthToUrl } from "../resource-address.ts";
import type { BvsUploader } from "./bvs-uploader.ts";
import { probeImageWidthHeight } from "./image-probe.ts";

type Cover = Pick<VideoContent, "snapshotUrl" | "snapshotWidth" | "snapshotHeight">;

/** Asks for the picture that stands for an uploaded video. */
export async function fetchVideoCover(
  core: PluginCore,
  storage: BvsUploader,
  snapshotUrl: string,
): Promise<Cover | undefined> {
  const { download_url: address } = await storage.request("im_bvs_msg.video_cover", {
    version: 1,
    platform: core.utils.platform,
    cover_name: crypto.getRandomValues(new Uint32Array(4)).join("-"),
    snapshot_url: snapshotUrl,
  });
  // Nothing to measure then: the caller leaves the element's cover as it was.
  if (!address) return undefined;

  const { width, height } = await probeImageWidthHeight(address);
  return { snapshotUrl: addAuthToUrl(address), snapshotWidth: width, snapshotHeight: height };
}
