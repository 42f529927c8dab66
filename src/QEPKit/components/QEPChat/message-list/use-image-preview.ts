import { QEPChatEngine, QEPStore, type MessageModel } from "#chat-engine";
import { shallowRef, type Ref } from "vue";

/** The pictures of the chat as they were when the user opened one of them. */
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

  return { preview, open, close: () => (preview.value = undefined) };
}

function isPreviewed({ type, isDeleted, isRevoked, hasRiskContent }: MessageModel): boolean {
  return type === TYPES.MSG_IMAGE && !isDeleted && !isRevoked && !hasRiskContent;
}
