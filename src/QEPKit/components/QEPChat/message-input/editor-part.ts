/** One ordered piece of what the user has composed; each is sent as a message of its own. */
export type EditorPart = EditorTextPart | EditorFilePart;

interface EditorTextPart {
  readonly type: "text";
  readonly payload: {
    /** Lines end with "\n". */
    readonly text: string;
    /** Only when the text mentions somebody. */
    readonly atUserList?: readonly string[];
  };
}

interface EditorFilePart {
  readonly type: "image" | "video" | "file";
  readonly payload: { readonly file: File };
}

/** What the emoji picker hands to the editor. */
export interface PickedEmoji {
  readonly emoji: { readonly key: string; readonly name: string };
  readonly type: string;
  readonly url: string;
}
