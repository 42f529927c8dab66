import { decompressSync } from "fflate";

import { COMPRESSED_FRAME_MARK } from "../../protocol/index.ts";
import { ChatCore } from "../client-hub.ts";
import {
  getPlatformType,
  IN_ALIPAY_MINI_APP,
  IN_FEISHU_MINI_APP,
  IN_PIMLO_MINI_APP,
  IN_UNI_NATIVE_APP,
  MINI_APP_NAMESPACE,
} from "../utils/platform.ts";

/** What a socket carries. */
export type Frame = string | ArrayBuffer;

/** Older versions of the framework hand binary frames over damaged. */
const FIRST_BINARY_UNI_VERSION = [2, 2, 6];

const encoder = new TextEncoder();
const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

export function encodeFrame(text: string, isBinary: boolean): Frame {
  return isBinary ? encoder.encode(text).buffer : text;
}

/** Throws when a compressed frame is damaged. */
export function decodeFrame(frame: Frame): string {
  if (typeof frame === "string") return frame;

  const bytes = new Uint8Array(frame);
  const isCompressed = COMPRESSED_FRAME_MARK.every((byte, index) => bytes[index] === byte);
  return decoder.decode(
    isCompressed ? decompressSync(bytes.subarray(COMPRESSED_FRAME_MARK.length)) : bytes,
  );
}

export function areBinaryFramesSupported(): boolean {
  if (ChatCore.store.get("instance")?.devMode) return false;
  if (IN_ALIPAY_MINI_APP || IN_FEISHU_MINI_APP) return false;
  if (IN_PIMLO_MINI_APP) return getPlatformType() !== "windows";
  if (IN_UNI_NATIVE_APP) {
    return isVersionReached(MINI_APP_NAMESPACE.getSystemInfoSync().uniRuntimeVersion ?? "");
  }
  return true;
}

function isVersionReached(version: string): boolean {
  const parts = version.split(".").map(Number);
  const index = FIRST_BINARY_UNI_VERSION.findIndex((part, place) => (parts[place] || 0) !== part);
  return index === -1 || (parts[index] || 0) > FIRST_BINARY_UNI_VERSION[index];
}
