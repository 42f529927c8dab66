import type { Flag, ValueOf } from "./connection.ts";

/** Kinds of files in requests for an upload address. */
export const UploadFileType = { IMAGE: 1, VIDEO: 2, AUDIO: 3, FILE: 255 } as const;
export type UploadFileType = ValueOf<typeof UploadFileType>;

export interface UploadSignatureRequest {
  /** 0 with the browser's PUT, 1 with a form. */
  uint32_upload_method: Flag;
  uint32_platform?: number;
  uint32_sdkappid?: number;
  str_user_id: string;
  /** 1 one-to-one, 2 group. */
  uint32_scene?: number;
  rpt_upload_object: {
    uint32_file_id: number;
    uint32_file_type: UploadFileType;
    str_file_name: string;
  }[];
}

export interface UploadSignatureAnswer {
  rpt_pre_sig: {
    str_upload_url: string;
    str_download_url: string;
    /** Of videos: what their cover is asked for with. */
    str_snapshot_url?: string;
    str_file_key?: string;
    str_final_ip?: string;
    /** 1: the user has uploaded this file before. */
    uint32_exist_flag?: Flag;
    /**
     * 1: the file may come in pieces, one after the other, each with its `Content-Range`. After a break it goes on with
     * the one that got no answer; a 403 then says that those before are gone.
     */
    uint32_piece_flag?: Flag;
  }[];
}

/** The older way to ask for an address, by a setting of the application. */
export interface SimpleUploadSignatureRequest {
  file_type: UploadFileType;
  file_name: string;
  upload_method: number;
  Duration: number;
}

export interface SimpleUploadSignatureAnswer {
  upload_url: string;
  download_url: string;
  snapshot_url?: string;
  thumb_url?: string;
  large_url?: string;
  file_key?: string;
}

/** `uint32_image_type`. */
export const ImageSize = { ORIGINAL: 0, THUMBNAIL: 1, LARGE: 2 } as const;

export interface ImageInfoRequest {
  str_image_url: string;
}

export interface ImageInfoAnswer {
  /** All three sizes, in true pixels. */
  rpt_msg_image_info: {
    uint32_image_type: number;
    str_url: string;
    uint32_width: number;
    uint32_height: number;
    str_image_format?: string;
  }[];
}

export interface VideoCoverRequest {
  version: number;
  platform?: number;
  cover_name: string;
  snapshot_url: string;
}

export interface VideoCoverAnswer {
  /** Empty when there is none. */
  download_url: string;
}
