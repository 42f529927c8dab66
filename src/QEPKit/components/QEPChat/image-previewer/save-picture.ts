/*
 * Saves the full-size picture of an image message as a file. The address comes first, then the
 * extension, then the download, and the first of these that fails ends the work with an error
 * toast. A picture that was saved brings no message from here.
 */
import { payloadOf, QEPChatEngine, type MessageModel } from "#chat-engine";
import { parseAddress } from "#common";
import type { TextKey } from "#texts";

import { showToast } from "../../../common/toast/show-toast.ts";
import { downloadFile } from "../../../page/download-file.ts";
import { ToastType } from "../../../shared/constants.ts";
import { translate } from "../../../shared/translate.ts";
import { savedFileName } from "../saved-file-name.ts";
import { fullPicture } from "./picture-address.ts";

const { TYPES } = QEPChatEngine.getInstance();
const EXTENSIONS = new Map([
  [1, "jpg"],
  [2, "gif"],
  [3, "png"],
  [4, "bmp"],
]);

export async function savePicture(message: MessageModel): Promise<void> {
  const content = payloadOf(message, TYPES.MSG_IMAGE) ?? {};
  const address = fullPicture(content);
  if (!address) return showError("component.图片 url 不存在");

  // The format number goes before the address. A missing one becomes 0, which the map doesn't
  // hold, so the address decides.
  const extension = EXTENSIONS.get(content.imageFormat ?? 0) ?? readExtension(address);
  if (!extension) return showError("component.暂不支持下载此类型图片");

  const isSaved = await downloadFile(
    address,
    savedFileName(message.getMessageContent(), message, extension),
  );
  if (!isSaved) showError("component.图片下载失败");
}

/** WebP has no number of its own. */
function readExtension(address: string): string | undefined {
  // Looks at the path alone, so a query after the name doesn't matter.
  return parseAddress(address)?.pathname.endsWith(".webp") ? "webp" : undefined;
}

function showError(key: TextKey): void {
  showToast({ message: translate(key), type: ToastType.ERROR });
}
