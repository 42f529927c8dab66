/** The input hands its properties to the editor unchanged. */
export interface MessageInputProps {
  readonly placeholder?: string;
  readonly isMuted?: boolean;
  readonly muteText?: string;
  readonly enableInput?: boolean;
  readonly enableAt?: boolean;
  readonly enableDragUpload?: boolean;
  readonly enableTyping?: boolean;
}

/**
 * Among these values isMuted is true as well as the four enable switches, so an input that falls
 * back on them is muted.
 */
export const messageInputDefaults = {
  placeholder: "this is placeholder",
  isMuted: true,
  muteText: "",
  enableInput: true,
  enableAt: true,
  enableDragUpload: true,
  enableTyping: true,
} as const;
