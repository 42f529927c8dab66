/** Whether the next letter that is typed goes into a field. */
export function isWriting(): boolean {
  return document.activeElement?.matches("input, textarea, [contenteditable=true]") ?? false;
}
