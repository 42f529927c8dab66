import type { MessageModel } from "#chat-engine";
import { computed, reactive, type ComputedRef } from "vue";

import { useStoreKey } from "../../../shared/use-store-key.ts";

/** The messages whose pictures the user has asked for, while the page is open. */
const asked = reactive(new Set<string>());

/**
 * Some messages name pictures that lie anywhere. Whoever keeps such a picture learns when and from where it is looked
 * at, so those of strangers wait for a press.
 */
export function useForeignPictures(message: () => Partial<MessageModel>): {
  readonly areShown: ComputedRef<boolean>;
  show(): void;
} {
  const friends = useStoreKey("friend", "friendList");
  const areShown = computed(() => {
    const { ID = "", flow, from } = message();
    return flow === "out" || asked.has(ID) || friends.value.some(({ userID }) => userID === from);
  });
  return { areShown, show: () => void asked.add(message().ID ?? "") };
}
