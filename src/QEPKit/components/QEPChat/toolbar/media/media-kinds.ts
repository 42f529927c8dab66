/*
 * Ties each kind of media to its toolbar title, its two icons, the part type it is sent as and the
 * files that the browser offers for it.
 */
import { fileIcon, pictureIcon, videoIcon } from "../../../../assets/icons/toolbar.ts";
import type { ToolTitle } from "../tool-look.ts";

interface MediaKind {
  /**
   * A key among the toolbar texts, which toolName shows as it stands where it finds no
   * translation.
   */
  readonly title: ToolTitle;
  readonly icon: { readonly light: string; readonly dark: string };
  /** As what the file is sent. */
  readonly type: "image" | "video" | "file";
  /** What the browser offers to choose from. */
  readonly accept: string;
}

export type MediaKindName = "IMAGE" | "VIDEO" | "FILE";

export const mediaKinds: Readonly<Record<MediaKindName, MediaKind>> = {
  IMAGE: {
    title: "图片",
    icon: pictureIcon,
    type: "image",
    accept: "image/gif,image/jpeg,image/jpg,image/png,image/bmp,image/webp",
  },
  VIDEO: { title: "视频", icon: videoIcon, type: "video", accept: "video/*" },
  FILE: { title: "文件", icon: fileIcon, type: "file", accept: "*" },
};
