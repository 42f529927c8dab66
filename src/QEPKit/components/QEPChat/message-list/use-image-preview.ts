/*
 * Keeps the pictures of an image preview from its opening to its closing. Opening takes a filtered
 * copy of the message list, so later messages don't join it, and a watcher on the store takes out
 * those that are lost meanwhile.
 */
import { QEPChatEngine, QEPStore, type MessageModel } from "#chat-engine";
import { shallowRef, watch, type Ref } from "vue";

import { useStoreKey } from "../../../shared/use-store-key.ts";

/** The pictures of the chat as they were when the user opened one of them, without those that are gone since. */
interface ImagePreview {
  readonly imageList: readonly MessageModel[];
  readonly currentImage: MessageModel;
}

const { TYPES } = QEPChatEngine.getInstance();

export function useImagePreview() {
  const preview: Ref<ImagePreview | undefined> = shallowRef();

  function open(currentImage: MessageModel): void {
    const messages = QEPStore.getInstance().getData("chat", "messageList");
    preview.value = { imageList: messages.filter(isPreviewed), currentImage };
  }

  watch(useStoreKey("chat", "latestLoss"), (isLost) => {
    const { imageList = [], currentImage } = preview.value ?? {};
    if (!currentImage || !isLost || !imageList.some(isLost)) return;
    // The ref is shallow, so a new object is needed for the change to be seen. The picture that
    // was opened stays the current one.
    preview.value = { imageList: imageList.filter((image) => !isLost(image)), currentImage };
  });

  return { preview, open, close: () => (preview.value = undefined) };
}

function isPreviewed({ type, isDeleted, isRevoked, hasRiskContent }: MessageModel): boolean {
  return type === TYPES.MSG_IMAGE && !isDeleted && !isRevoked && !hasRiskContent;
}
