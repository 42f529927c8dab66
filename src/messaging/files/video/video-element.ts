/*
 * Holds what a message knows of its video and turns it into the service's format and back. The
 * constructor fills the snapshot fields from the thumb fields, and later changes write both, so
 * the two sets describe the same picture. The video has two addresses: `videoUrl` is for playing
 * here, `remoteVideoUrl` is the one that goes to others. An upload fills in the remote address and
 * then the cover, and only after that is the element ready to be sent.
 */
import { readNumber, readText } from "#common";

import { type ElementFormat, getContentToSend } from "../../messages/elements/message-element.ts";
import type { VideoContent } from "../../payloads.ts";
import { ElementType, type MessageElement as WireElement } from "../../protocol/index.ts";
import {
  addAuthToUrl,
  readAddress,
  readPictureAddress,
  removeAuthToUrl,
} from "../resource-address.ts";
import { CAN_DOWNLOAD, UploadedElement } from "../uploaded-element.ts";

/** The cover's fields are given once, the others follow from them. */
type VideoSource = Omit<
  VideoContent,
  | "videoDownloadFlag"
  | "thumbDownloadFlag"
  | "snapshotWidth"
  | "snapshotHeight"
  | "snapshotSize"
  | "snapshotUrl"
>;

export class VideoElement extends UploadedElement<VideoContent> {
  /**
   * Both addresses start out the same here, as a received video has no local file. Absent numbers
   * become 0, and the server's snapshot fields are not read, since the constructor derives them
   * from the thumb.
   */
  static parseServerPushElement({ MsgContent }: WireElement): VideoElement {
    const content = (MsgContent ?? {}) as Record<string, unknown>;
    const videoUrl = readAddress(content.VideoUrl);
    return new VideoElement({
      remoteVideoUrl: videoUrl,
      videoUrl,
      videoFormat: readText(content.VideoFormat),
      videoSecond: readNumber(content.VideoSecond) ?? 0,
      videoSize: readNumber(content.VideoSize) ?? 0,
      videoUUID: readText(content.VideoUUID),
      thumbUUID: readText(content.ThumbUUID),
      thumbFormat: readText(content.ThumbFormat),
      thumbWidth: readNumber(content.ThumbWidth) ?? 0,
      thumbHeight: readNumber(content.ThumbHeight) ?? 0,
      thumbSize: readNumber(content.ThumbSize) ?? 0,
      thumbUrl: readPictureAddress(content.ThumbUrl),
    });
  }

  /**
   * Only the reference is fixed: the update methods below change its fields in place, so whoever
   * holds this object sees the new values.
   */
  readonly content: VideoContent;

  constructor(source: VideoSource, isCustomUpload?: boolean) {
    super(isCustomUpload);
    const thumbUrl = addAuthToUrl(source.thumbUrl);
    // The spread has to come first, because the fields after it replace the raw values of the
    // source. Seconds are cut, not rounded: 12.7 becomes 12, and NaN becomes 0.
    this.content = {
      ...source,
      remoteVideoUrl: addAuthToUrl(source.remoteVideoUrl),
      videoUrl: addAuthToUrl(source.videoUrl),
      videoSecond: Math.trunc(source.videoSecond) || 0,
      videoDownloadFlag: CAN_DOWNLOAD,
      thumbUrl,
      thumbDownloadFlag: CAN_DOWNLOAD,
      snapshotWidth: source.thumbWidth,
      snapshotHeight: source.thumbHeight,
      snapshotSize: source.thumbSize,
      snapshotUrl: thumbUrl,
    };
  }

  get type(): string {
    return ElementType.MSG_VIDEO;
  }

  transformToServerFormat(format?: ElementFormat): WireElement {
    // The outgoing video address is taken from `remoteVideoUrl`, because `videoUrl` may be a
    // preview that exists on this device only. What addAuthToUrl put on the addresses is taken off
    // again below.
    const content = getContentToSend(this, format);
    return {
      MsgType: this.type,
      MsgContent: {
        VideoUrl: removeAuthToUrl(content.remoteVideoUrl),
        VideoFormat: content.videoFormat,
        VideoSecond: content.videoSecond,
        VideoSize: content.videoSize,
        VideoDownloadFlag: content.videoDownloadFlag,
        VideoUUID: content.videoUUID,
        ThumbUUID: content.thumbUUID,
        ThumbFormat: content.thumbFormat,
        ThumbWidth: content.thumbWidth,
        SnapshotWidth: content.snapshotWidth,
        ThumbHeight: content.thumbHeight,
        SnapshotHeight: content.snapshotHeight,
        ThumbSize: content.thumbSize,
        SnapshotSize: content.snapshotSize,
        ThumbDownloadFlag: content.thumbDownloadFlag,
        ThumbUrl: removeAuthToUrl(content.thumbUrl),
        SnapshotUrl: removeAuthToUrl(content.snapshotUrl),
      },
    };
  }

  /** The page goes on playing the file of this device. */
  updateVideoUrl(address: string): void {
    this.content.remoteVideoUrl = address;
  }

  updateSnapshotInfo({
    snapshotUrl,
    snapshotWidth,
    snapshotHeight,
  }: Pick<VideoContent, "snapshotUrl" | "snapshotWidth" | "snapshotHeight">): void {
    const { content } = this;
    // An empty address or a size of 0 changes nothing, so the earlier values stay. Each value goes
    // to both the thumb and the snapshot field to keep them equal.
    if (snapshotUrl) content.thumbUrl = content.snapshotUrl = snapshotUrl;
    if (snapshotWidth) content.thumbWidth = content.snapshotWidth = snapshotWidth;
    if (snapshotHeight) content.thumbHeight = content.snapshotHeight = snapshotHeight;
  }

  protected isUploaded(): boolean {
    // The check before sending relies on this. It must not look at `videoUrl`, which is filled by
    // the preview before any upload.
    return Boolean(this.content.remoteVideoUrl);
  }
}
