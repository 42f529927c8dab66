/** Without somebody who takes them, dropped files still must not open in place of the app. */
export function handleDraggedFiles(
  event: DragEvent,
  take: ((files: readonly File[]) => void) | undefined,
): void {
  const { dataTransfer, type } = event;
  if (!dataTransfer?.types.includes("Files")) return;

  event.preventDefault();
  event.stopPropagation();
  if (type === "drop") take?.([...dataTransfer.files]);
  else dataTransfer.dropEffect = take ? "copy" : "none";
}
